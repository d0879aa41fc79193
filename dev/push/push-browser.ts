import { createECDH, type ECDH, randomBytes } from 'node:crypto'
import type { BrowserContext, Page } from 'playwright'
import { decryptPush } from './decrypt-push'

interface Subscription {
  endpoint: string
  /** The public key of the only sender that may push. */
  serverKey: Buffer
  ecdh: ECDH
  auth: Buffer
}

/** A subscription as the page sees it, or why there is none. */
type PageSubscription =
  | { endpoint: string; serverKey: string; keys: { p256dh: string; auth: string } }
  | { error: [name: string, message: string] }
  | null

declare global {
  // A function of the test browser, through which the push manager of its pages asks this one.
  function kivPushService(action: 'read' | 'make' | 'end', key?: string): Promise<PageSubscription>
  function kivAskPermission(): Promise<NotificationPermission>
}

/** A browser's side of push messages: its subscription, permission and notifications. */
export class PushBrowser {
  subscription: Subscription | null = null
  /** What the user answers when the page asks to show notifications. */
  decision: NotificationPermission = 'granted'
  /** How often the page has asked. */
  questions = 0
  /** With "silent", requests for a subscription are never answered. */
  fault: 'failing' | 'silent' | undefined
  #made = 0

  constructor(
    private readonly context: BrowserContext,
    private readonly url: string,
  ) {}

  async install(): Promise<void> {
    await this.context.exposeFunction('kivPushService', this.#answer)
    await this.context.exposeFunction('kivAskPermission', async () => {
      this.questions++
      await this.setPermission(this.decision)
      return this.decision
    })
    await this.context.addInitScript(replacePushManager)
    await this.setPermission('default')
  }

  #answer = async (action: 'read' | 'make' | 'end', key = ''): Promise<PageSubscription> => {
    if (action === 'make') {
      if (this.fault === 'silent') return new Promise(() => {})
      if (this.fault) return { error: ['AbortError', 'Registration failed - push service error'] }
      const serverKey = Buffer.from(key, 'base64')
      if (this.subscription && !this.subscription.serverKey.equals(serverKey))
        return { error: ['InvalidStateError', 'A subscription with another server key exists'] }
      this.subscription ??= this.#create(serverKey)
    }
    if (action === 'end') this.subscription = null
    if (!this.subscription) return null
    const { endpoint, serverKey, ecdh, auth } = this.subscription
    const keys = { p256dh: ecdh.getPublicKey('base64url'), auth: auth.toString('base64url') }
    return { endpoint, serverKey: serverKey.toString('base64'), keys }
  }

  #create(serverKey: Buffer): Subscription {
    const ecdh = createECDH('prime256v1')
    ecdh.generateKeys()
    return { endpoint: `${this.url}/${this.#made++}`, serverKey, ecdh, auth: randomBytes(16) }
  }

  /** Moves the subscription to another address, as push services do now and then. */
  replaceEndpoint(): void {
    if (this.subscription) this.subscription = this.#create(this.subscription.serverKey)
  }

  /**
   * Changes the permission as the user can in the browser's settings. Other permissions of the
   * context are lost, unless the new one is "granted".
   */
  async setPermission(permission: NotificationPermission): Promise<void> {
    if (permission === 'granted') return this.context.grantPermissions(['notifications'])
    await this.context.clearPermissions()
    // Granting any permission denies all that were not named.
    if (permission === 'denied') await this.context.grantPermissions(['clipboard-write'])
  }

  /** Hands an encrypted message to the page's worker, which the browser starts if needed. */
  receive = (body: Buffer): Promise<void> =>
    this.deliver(body.length && this.subscription ? decryptPush(body, this.subscription) : '')

  /**
   * Hands any text to the page's worker, and waits until it has dealt with it. An empty text is a
   * push without a body.
   */
  async deliver(data: string): Promise<void> {
    const session = await this.context.newCDPSession(await this.#anyPage())
    const registration = new Promise<{ registrationId: string; scopeURL: string }>((found) =>
      session.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
        const [first] = registrations.filter(({ isDeleted }) => !isDeleted)
        if (first) found(first)
      }),
    )
    await session.send('ServiceWorker.enable')
    const { registrationId, scopeURL } = await registration
    const { origin } = new URL(scopeURL)
    // Chromium drops a notification whose list is read while it is being displayed.
    const handled = new Promise<void>((done) =>
      session.on('BackgroundService.backgroundServiceEventReceived', (event) => {
        if (event.backgroundServiceEvent.eventName === 'Push event completed') done()
      }),
    )
    const service = 'pushMessaging'
    await session.send('BackgroundService.setRecording', { shouldRecord: true, service })
    // Observing begins with the events of earlier pushes.
    await session.send('BackgroundService.clearEvents', { service })
    await session.send('BackgroundService.startObserving', { service })
    await session.send('ServiceWorker.deliverPushMessage', { origin, registrationId, data })
    await handled
    await session.detach()
  }

  /** The latest one: the list keeps workers that were unregistered. */
  async #worker() {
    return this.context.serviceWorkers().at(-1) ?? this.context.waitForEvent('serviceworker')
  }

  /** The notifications that are shown, the newest last. */
  notifications = async () =>
    (await this.#worker()).evaluate(async () => {
      const worker = globalThis as unknown as { registration: ServiceWorkerRegistration }
      const shown = (await worker.registration.getNotifications()) as (Notification & {
        renotify: boolean
      })[]
      return shown.map(({ title, body, tag, renotify, requireInteraction }) => ({
        title,
        body,
        tag,
        renotify,
        requireInteraction,
      }))
    })

  /**
   * Taps the notification with this tag, and returns the address of the window that the worker
   * opens, or "focus" if it brings an open one to the front. The browser allows both only after a
   * real tap, so they are recorded here instead.
   */
  tap = async (tag: string): Promise<string> =>
    (await this.#worker()).evaluate(async (tapped) => {
      const worker = globalThis as unknown as {
        registration: ServiceWorkerRegistration
        clients: { openWindow: (url: string | URL) => Promise<null> }
        WindowClient: { prototype: { focus: () => Promise<void> } }
        NotificationEvent: new (type: string, init: object) => Event
      }
      const [notification] = await worker.registration.getNotifications({ tag: tapped })
      return new Promise<string>((reached) => {
        worker.clients.openWindow = async (url) => {
          reached(String(url))
          return null
        }
        worker.WindowClient.prototype.focus = async () => reached('focus')
        dispatchEvent(new worker.NotificationEvent('notificationclick', { notification }))
      })
    }, tag)

  #anyPage = async (): Promise<Page> => this.context.pages()[0] ?? this.context.newPage()
}

/** Runs in each page, before its own code. */
function replacePushManager(): void {
  const encode = (bytes: BufferSource) =>
    btoa(String.fromCharCode(...new Uint8Array(ArrayBuffer.isView(bytes) ? bytes.buffer : bytes)))

  function present(answer: PageSubscription): PushSubscription | null {
    if (!answer) return null
    if ('error' in answer) throw new DOMException(answer.error[1], answer.error[0])
    const { endpoint, keys, serverKey } = answer
    const applicationServerKey = Uint8Array.from(atob(serverKey), (c) => c.charCodeAt(0)).buffer
    return {
      endpoint,
      expirationTime: null,
      options: { applicationServerKey, userVisibleOnly: true },
      getKey: () => null,
      toJSON: () => ({ endpoint, keys }),
      async unsubscribe() {
        await kivPushService('end')
        return true
      },
    }
  }

  Object.assign(PushManager.prototype, {
    getSubscription: async () => present(await kivPushService('read')),
    async subscribe({ applicationServerKey }: { applicationServerKey: BufferSource }) {
      if (Notification.permission !== 'granted')
        throw new DOMException('Registration failed - permission denied', 'NotAllowedError')
      return present(await kivPushService('make', encode(applicationServerKey)))
    },
  })
  // Browsers ask only in direct response to a press.
  Notification.requestPermission = async () =>
    Notification.permission === 'default' && navigator.userActivation.isActive
      ? kivAskPermission()
      : Notification.permission
}
