/*
 * Checks that a pack written straight to the database reaches the list of useStickerPacks without
 * an explicit reload.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { until } from '@test/support/until'
import { initStickerPackService } from '@/stickers/current-service'
import type { StickerPackDeps } from '@/stickers/service/deps'
import { StickerPackService } from '@/stickers/service/sticker-pack-service'
import { ChatDatabase } from '@/storage/database'
import { useStickerPacks } from './use-sticker-packs'

// This chat list never changes, so the reload under test can only come from the change of the
// packs.
vi.mock('@/stores/chat', () => ({ useChatStore: () => ({ allChats: [] }) }))
vi.mock('@/stores/avatar', () => ({ useAvatarStore: () => ({ avatars: [] }) }))

test('the list follows a pack that is changed on another device', async () => {
  const db = new ChatDatabase('sticker-packs-page')
  const deps: Partial<StickerPackDeps> = { db }
  initStickerPackService(new StickerPackService(deps as StickerPackDeps))
  // The composable registers watchers and dispose hooks, which stopping the scope cleans up.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const { stickerPacks } = scope.run(useStickerPacks)!
  // Waits for the first load, which could otherwise pick up the new pack by itself.
  await until(() => expect(stickerPacks.value).toEqual([]))

  const now = new Date()
  const pack = { packChatId: 'dev:sp-cats:1', icon: '', creatorDid: '', stickers: [] }
  await db.stickerPacks.put({ ...pack, name: 'Cats', installedAt: now, updatedAt: now })
  await until(() => expect(stickerPacks.value).toMatchObject([{ name: 'Cats' }]))
})
