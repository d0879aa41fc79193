/*
 * Requests an account file through the chat contract's `account.export` command, for the whole
 * account or for one identity. Both exports share `requestFile`, which turns a refusal or a
 * missing file into an exception, so callers only ever receive a result with a file.
 */
import { accountPorts } from '@/account/ports'
import type { CommandParams, ExportedAccount } from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { chatContract } from '@/stores/chat/chat-contract'

/** Builds a file with the whole account. Throws `RefusedError` if that is refused. */
export async function exportAccountFile(
  password: string,
  vaultPassword: string | undefined,
): Promise<ExportedAccount> {
  // An undefined or empty vault password spreads to nothing, so the command gets no
  // `vaultPassword` key at all.
  const exported = await requestFile({ password, ...(vaultPassword && { vaultPassword }) })
  const { addGalleries } = accountPorts.get()
  // Galleries are added only to the whole account, and only if that port is filled.
  return addGalleries ? { ...exported, file: await addGalleries(exported.file) } : exported
}

/** Like `exportAccountFile`, for a single identity. */
export const exportAvatarFile = (
  avatar: string,
  password: string,
  vaultPassword: string | undefined,
): Promise<ExportedAccount> =>
  requestFile({ password, avatar, ...(vaultPassword && { vaultPassword }) })

async function requestFile(params: CommandParams['account.export']): Promise<ExportedAccount> {
  const exported = valueOrThrow(await chatContract().command('account.export', params))
  if (!exported.file) throw new Error('копия пришла пустой')
  return exported
}
