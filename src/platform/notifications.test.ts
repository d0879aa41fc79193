import { expect, it, vi } from 'vitest'
import { until } from '@test/support/until'
import { showMessageNotification } from './notifications'

it('leaves a notification to the push worker in a browser that refuses them to pages', async () => {
  class Refused {
    static permission = 'granted'
    constructor() {
      throw new TypeError('Illegal constructor')
    }
  }
  const showNotification = vi.fn<ServiceWorkerRegistration['showNotification']>()
  vi.stubGlobal('Notification', Refused)
  vi.stubGlobal('document', { visibilityState: 'hidden', hasFocus: () => false })
  vi.stubGlobal('navigator', {
    serviceWorker: { getRegistration: async () => ({ showNotification }) },
  })
  await showMessageNotification({
    chatName: 'Tea',
    senderName: 'Anna',
    preview: 'Hello',
    chatId: 'tea',
  })
  await until(() =>
    expect(showNotification).toHaveBeenCalledWith(
      'Anna — Tea',
      expect.objectContaining({ body: 'Hello', data: { chatId: 'tea' } }),
    ),
  )
  vi.unstubAllGlobals()
})
