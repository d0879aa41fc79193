import type { CommandParams, ExportedAccount } from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { nodeFacade } from '@/client/node/current-node'
import { chatContract } from '@/stores/chat/chat-contract'

/** Builds a file with the whole account. Throws `RefusedError` if that is refused. */
export async function exportAccountFile(
  password: string,
  vaultPassword: string | undefined,
): Promise<ExportedAccount> {
  const exported = await requestFile({ password, ...(vaultPassword && { vaultPassword }) })
  if (!nodeFacade()) return exported
  const { attachAvatarGallery } = await import('@/account/file/avatar-gallery')
  return { ...exported, file: await attachAvatarGallery(exported.file) }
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
