/*
 * Checks that a refused installation reaches the user as a toast worded for its refusal code. The
 * service and the toast are mocked, while the offer's own logic and the translations run for real.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { showToast } from '@/shell/dialogs/toast'
import { PackInstallRefusal } from '@/stickers/errors'
import { until } from '@test/support/until'
import { usePackOffer } from './use-pack-offer'

const installAnnouncedPack = vi.fn<() => Promise<void>>()
vi.mock('@/shell/dialogs/toast', () => ({ showToast: vi.fn() }))
// Vitest hoists this call above the constants, so `installAnnouncedPack` is read only when the
// service is asked for.
vi.mock('@/stickers/current-service', () => ({
  whenStickerPackService: async () => ({ hasPack: async () => false, installAnnouncedPack }),
}))

it.each([
  ['pool-missing', 'The pack was not installed: its pool is not set up on this device'],
  ['bad-invite', 'The pack was not installed: its invite is not valid'],
] as const)('says why a pack cannot be installed: %s', async (code, message) => {
  installAnnouncedPack.mockRejectedValue(new PackInstallRefusal(code, 'refused'))
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  // `joinable` sends the installation through `installAnnouncedPack` and not through an invite.
  const sticker = { pk: 'pack', sk: 'cat', format: 'webp', joinable: true as const }
  const offer = scope.run(() =>
    usePackOffer(
      () => ({ chatId: 'tea', id: 'm1' }),
      () => sticker,
    ),
  )!
  offer.install()
  // `install` returns no promise, so the toast has to be polled for.
  await until(() =>
    expect(showToast).toHaveBeenLastCalledWith(expect.objectContaining({ message })),
  )
})
