/*
 * Changes an identity while its announcer is still loading, then checks the stored row and the
 * announcement. The engine is a latch that stays empty at first, so a change that waited for it
 * would hang the test. Once the latch is set, the changes must reach the chat seat that was stored
 * beforehand.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import '@test/support/key-ports'
import { createAvatar } from '@/account/identity/create-avatar'
import { initialize } from '@/account/identity/identities'
import { profilePorts, type SeatAnnouncer } from '@/account/identity/profile-ports'
import { ValueLatch } from '@/base/latch'
import { db } from '@/storage/database'
import { useAvatarStore } from '@/stores/avatar'
import { setIdentityImage, setIdentityLanguage, setIdentityName } from './identity-commands'

afterEach(() => db.delete())

it('stores what the user changes while the engine is still loading, and announces it then', async () => {
  const engine = new ValueLatch<SeatAnnouncer>()
  profilePorts.fill({ loadAnnouncer: () => engine.when() })
  setActivePinia(createPinia())
  await initialize()
  const { id, did } = await createAvatar('Anna')
  const seat = { id: 'seat', chatId: 'dev:tea', avatarId: id, avatarDid: did, isActive: true }
  // The chat of this active seat is the one that `update` must be called with at the end.
  await db.table('chatIntroductions').add(seat)

  // Nor does a change wait until more of the page's code has loaded.
  vi.doMock('@/account/identity/avatar-actions', () => Promise.reject(new Error('offline')))
  // A dynamic import of avatar-actions would reject from here on, so these calls pass only with
  // code that is already loaded.
  await setIdentityName(id, 'Annie')
  await setIdentityLanguage(id, 'de')
  await setIdentityImage(id, btoa('JPEG'))
  vi.doUnmock('@/account/identity/avatar-actions')
  await useAvatarStore().updateAvatar(id, { description: 'Color: #112233' })
  const changed = { name: 'Annie', language: 'de', image: btoa('JPEG') }
  expect(await db.avatars.get(id)).toMatchObject({ ...changed, description: 'Color: #112233' })
  // A data URL is refused before anything is stored; the picture has to be bare base64.
  await expect(setIdentityImage(id, 'data:image/png;base64,AA')).rejects.toThrow('bad-image')

  const update = vi.fn(async () => {})
  engine.set({ update, leave: async () => {} })
  // A single call must carry all three changes, not one call for each.
  await vi.waitFor(() =>
    expect(update).toHaveBeenCalledWith(expect.objectContaining(changed), 'dev:tea'),
  )
})
