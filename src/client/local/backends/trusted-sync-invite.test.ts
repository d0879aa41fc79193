import { expect, test, vi } from 'vitest'
import {
  accountFileFixture,
  ANNAS_FILE_PASSWORD,
  useFullKeyDerivation,
} from '@test/support/account-files'
import { openAccountFile } from '@/account/file/open-account-file'
import { createInviteToken } from '@/protocol/contact/invites'
import { trustedSyncInvite } from './trusted-sync-invite'

useFullKeyDerivation()

test("takes an unencrypted link to the storage chat only with the account's signature", async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  const fixture = Buffer.from(accountFileFixture('account.kiv.json'), 'base64').toString()
  const { syncChatInvite: _, ...file } = JSON.parse(fixture) as Record<string, unknown>
  /** Opens the file with an unencrypted link in place of the encrypted one. */
  const inviteFrom = async (syncChatInviteUrl: string) => {
    const text = Buffer.from(JSON.stringify({ ...file, syncChatInviteUrl })).toString('base64')
    return trustedSyncInvite(await openAccountFile(text, ANNAS_FILE_PASSWORD))
  }
  const linkBy = async (hotPrivateKey: string, chat = 'garden:seeds', signedFor = chat) => {
    const token = await createInviteToken(signedFor, 'anna', hotPrivateKey)
    return `https://kiv.example/join/${chat}?key=none&it=${encodeURIComponent(token)}`
  }

  const { avatars } = await openAccountFile(
    accountFileFixture('account.kiv.json'),
    ANNAS_FILE_PASSWORD,
  )
  const [{ hotKey, coldKey }] = avatars as [(typeof avatars)[number]]
  const own = await linkBy(hotKey.privateKey)
  expect(await inviteFrom(own)).toBe(own)
  for (const forged of [
    await linkBy(coldKey.privateKey),
    await linkBy(hotKey.privateKey, 'garden:seeds', 'garden:allotment'),
    // The file has no keys of this chat.
    await linkBy(hotKey.privateKey, 'vault:sync:1'),
    'https://kiv.example/join/garden:seeds?key=none',
    'no link',
  ])
    expect(await inviteFrom(forged)).toBeUndefined()
})
