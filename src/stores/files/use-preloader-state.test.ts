/*
 * Runs the shared preloader state on a real preloader and a fake contract, to show that an
 * unreachable relay counts as paused even while a download is active.
 */
import { expect, it, onTestFinished } from 'vitest'
import { effectScope } from 'vue'
import { fakeStores } from '@test/support/fakes/stores'
import { fileRow } from '@test/support/files/file-row'
import { BandwidthTracker } from '@/files/auto/bandwidth-tracker'
import { MediaPreloader } from '@/files/auto/media-preloader'
import { DEFAULT_AUTO_DOWNLOAD } from '@/storage/settings/registry'
import { fileStorePorts } from './ports'
import { usePreloaderState } from './use-preloader-state'

it('shows automatic downloads as paused while no relay can be reached', async () => {
  const { contract } = fakeStores()
  const photo = fileRow({ id: 'photo', chatId: 'tea', mime: 'image/jpeg', ek: 'key' })
  const preloader = new MediaPreloader(
    {
      getFileMetadata: async () => photo,
      getContext: () => ({ settings: DEFAULT_AUTO_DOWNLOAD, connection: 'wifi' }),
      getActiveChatId: () => undefined,
      getStorageUsage: async () => ({ usedBytes: 0, limitBytes: 0 }),
      // Never settles, so the download started below stays active for the whole test.
      ensureFile: () => new Promise(() => {}),
      giveUpAutoDownload: async () => {},
    },
    new BandwidthTracker(),
  )
  fileStorePorts.fill({ whenMediaPreloader: async () => preloader })
  preloader.evaluateFile(photo)
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const { state, isPaused } = scope.run(usePreloaderState)!
  await expect.poll(() => state.value.activeAutoDownloads).toBe(1)
  // Returns the flag right after the push, without waiting. The flag depends directly on the
  // store's connection state, so neither the throttled read nor the one-second poll may be needed
  // for it to change.
  const online = (isOnline: boolean) => {
    contract.push('connection', { online: isOnline, relays: [] })
    return isPaused.value
  }
  expect([online(true), online(false), online(true)]).toEqual([false, true, false])
})
