import { errorMessageOf } from '@/base/errors'
import { waitWithin, WaitExpired } from '@/base/wait-within'
import type { PushBinding } from '@/chat/start/push-binding'
import { isPushBinding } from '@/collections/rules/checks'
import { RefusedError } from '@/locales/refusal-words'
import { isPushOff, setPushOff } from '@/platform/notifications'
import { startupHealth } from '@/platform/startup-health'
import { withTabLock } from '@/platform/tabs/with-tab-lock'
import {
  base64ToUint8Array,
  base64UrlToBase64,
  getCrypto,
  uint8ArrayToBase64Url,
} from '@/protocol/encoding'
import { askPermission, webPushSupported } from './web-push-permission'

const ANSWER_TIMEOUT_MS = 30_000

/** What `subscribe` rejects with if the browser cannot reach its push service, or has none. */
const UNREACHABLE_ERRORS = ['AbortError', 'NetworkError']

/** The key under which a failed subscription is noted for the settings page. */
export const PUSH_PROBLEM = 'push'

/**
 * How push senders reach this device. It holds the private key that they sign with, so it goes only
 * into the account's own device records, and is never logged.
 */
export interface WebPushBinding extends PushBinding {
  s: 'webpush'
  /** The endpoint at the browser's push service. */
  a: string
  wp: { p256dh: string; auth: string; vk: string; vp: string }
}

/** The key pair that identifies the senders to the push service. */
type VapidKeys = Pick<WebPushBinding['wp'], 'vk' | 'vp'>

export interface WebPushEnvironment {
  supported: () => boolean
  /** Whether the browser permits notifications and the user has not turned push off. */
  isAllowed: () => boolean
  pushManager: () => Promise<PushManager>
  getBinding: () => Promise<PushBinding | undefined>
  setBinding: (binding: WebPushBinding | null) => Promise<void>
}

/** Subscribes this browser to push messages, and publishes how senders reach it. */
export class WebPushService {
  constructor(private readonly environment: WebPushEnvironment) {}

  /** Whether pushes reach this browser. */
  async isOn(): Promise<boolean> {
    return this.environment.isAllowed() && (await this.environment.getBinding())?.s === 'webpush'
  }

  /** Asks for permission if needed, and subscribes if it is granted. */
  async enable(): Promise<NotificationPermission | 'unsupported'> {
    const permission = await askPermission()
    if (permission === 'granted') await this.reconcile()
    return permission
  }

  async disable(): Promise<void> {
    // Stored first: a subscription that is being made, here or in another tab, must not be kept.
    setPushOff(true)
    const { environment } = this
    // The browser may fail to unsubscribe, and the senders must stop nevertheless.
    if ((await environment.getBinding())?.s === 'webpush') await environment.setBinding(null)
    if (environment.supported()) {
      const manager = await this.#pushManager()
      await (await manager.getSubscription())?.unsubscribe()
    }
    startupHealth.clear(PUSH_PROBLEM)
  }

  /** Brings the subscription and the published binding in step with the user's permission. */
  async reconcile(): Promise<void> {
    if (!this.environment.supported()) return
    // Two tabs would otherwise publish the keys of one subscription with the endpoint of another.
    await withTabLock('kiv-web-push', async () => {
      try {
        await this.#bringInStep()
        startupHealth.clear(PUSH_PROBLEM)
      } catch (error) {
        startupHealth.note(PUSH_PROBLEM, error)
        throw error
      }
    })
  }

  async #bringInStep(): Promise<void> {
    const { environment } = this
    const binding = await environment.getBinding()
    if (binding && binding.s !== 'webpush') return
    if (!environment.isAllowed()) {
      // Without a binding nobody can push, so the worker need not be registered to unsubscribe.
      if (binding) await this.#unsubscribe()
      return
    }
    const manager = await this.#pushManager()
    const current = await manager.getSubscription()
    // The record was checked, so a binding of this kind has all fields.
    const known = isPushBinding(binding) ? (binding as WebPushBinding) : undefined
    const isUsable = current && known && serverKeyOf(current) === known.wp.vp
    if (isUsable && current.endpoint === known.a) return
    if (!isUsable) await current?.unsubscribe()

    const keys = known?.wp ?? (await generateVapid())
    const subscription = isUsable ? current : await subscribe(manager, keys)
    if (environment.isAllowed())
      await environment.setBinding(webPushBinding(subscription, { vk: keys.vk, vp: keys.vp }))
    if (!environment.isAllowed()) await this.#unsubscribe()
  }

  async #unsubscribe(): Promise<void> {
    await (await (await this.#pushManager()).getSubscription())?.unsubscribe()
    await this.environment.setBinding(null)
  }

  #pushManager = (): Promise<PushManager> =>
    waitWithin(this.environment.pushManager(), ANSWER_TIMEOUT_MS, 'push worker')
}

async function subscribe(manager: PushManager, { vp }: VapidKeys): Promise<PushSubscription> {
  const applicationServerKey = base64ToUint8Array(base64UrlToBase64(vp))
  const subscribing = manager.subscribe({ userVisibleOnly: true, applicationServerKey })
  try {
    return await waitWithin(subscribing, ANSWER_TIMEOUT_MS, 'push service')
  } catch (error) {
    const isUnreachable =
      error instanceof WaitExpired ||
      (error instanceof Error && UNREACHABLE_ERRORS.includes(error.name))
    if (!isUnreachable) throw error
    throw new RefusedError({ code: 'push-unreachable', message: errorMessageOf(error) })
  }
}

function serverKeyOf({ options }: PushSubscription): string | undefined {
  const key = options.applicationServerKey
  return key ? uint8ArrayToBase64Url(new Uint8Array(key)) : undefined
}

export async function generateVapid(): Promise<VapidKeys> {
  const { subtle } = getCrypto()
  const algorithm = { name: 'ECDSA', namedCurve: 'P-256' }
  const { publicKey, privateKey } = await subtle.generateKey(algorithm, true, ['sign', 'verify'])
  const { d } = await subtle.exportKey('jwk', privateKey)
  if (!d) throw new Error('VAPID: закрытый ключ не выгрузился')
  const raw = new Uint8Array(await subtle.exportKey('raw', publicKey))
  return { vk: d, vp: uint8ArrayToBase64Url(raw) }
}

export function webPushBinding(subscription: PushSubscription, keys: VapidKeys): WebPushBinding {
  const { p256dh, auth } = subscription.toJSON().keys ?? {}
  if (!p256dh || !auth) throw new Error('Подписка без ключей: пуш не зашифровать')
  return { s: 'webpush', a: subscription.endpoint, wp: { p256dh, auth, ...keys } }
}

let registration: Promise<ServiceWorkerRegistration> | undefined

/** Registers the push worker once. If that fails, later calls reject with the same error. */
export const pushServiceWorker = (): Promise<ServiceWorkerRegistration> =>
  (registration ??= navigator.serviceWorker
    .register('/sw.js', { scope: '/' })
    .then(() => navigator.serviceWorker.ready))

const loadChats = async () => (await import('@/chat/shared-chat-service')).sharedChatService

let service: WebPushService | undefined

export const getWebPushService = (): WebPushService =>
  (service ??= new WebPushService({
    supported: webPushSupported,
    isAllowed: () => Notification.permission === 'granted' && !isPushOff(),
    pushManager: async () => (await pushServiceWorker()).pushManager,
    getBinding: async () => (await loadChats()).getPushBinding(),
    setBinding: async (binding) => (await loadChats()).setPushBinding(binding),
  }))
