/*
 * Measures how long a stopped service worker needs to turn a push into a notification, for the
 * app's worker and for a minimal one. Both are registered in one browser profile and find the same
 * generated chats in its database. A DevTools session stops the workers, delivers each push and
 * reports its completion, which ends the timing.
 */
import { ENGINE_PATH } from '@test/e2e/support/build'
import { bench } from '../bench'
import { Stage } from '../support/stage'

const CHATS = 1000
const CHAT = 'dev:chat-500'

/** Baseline: opens the database, reads one row and shows it, without any decision. */
const BARE_WORKER = `
addEventListener('install', () => skipWaiting())
addEventListener('push', (event) => event.waitUntil(new Promise((shown) => {
  const opening = indexedDB.open('ChatDB')
  opening.onsuccess = () => {
    const reading = opening.result.transaction('chats').objectStore('chats').get('${CHAT}')
    reading.onsuccess = () => {
      opening.result.close()
      shown(registration.showNotification('New message', { body: reading.result.name, icon: '/icon-192.png' }))
    }
  }
})))`

/**
 * Maps scopes to scripts. Distinct scopes let both workers stay registered side by side.
 */
const SCRIPTS = { '/': '/sw.js', '/bare/': '/bare-worker.js' }

const stage = await Stage.start()
stage.server.answer('/bare-worker.js', { body: BARE_WORKER })
const page = await stage.newProfile('guest', { isWhole: true })
await page.goto(ENGINE_PATH)
await page.waitForFunction(() => 'engine' in globalThis)
await page.evaluate(async (count) => {
  const createdAt = new Date()
  await engine.db.chats.bulkPut(
    Array.from({ length: count }, (_, at) => ({
      id: `dev:chat-${at}`,
      name: `Chat ${at}`,
      createdAt,
      lastActivity: createdAt,
      unreadCount: 0,
      isArchived: false,
      isPinned: false,
    })),
  )
}, CHATS)
await page.context().grantPermissions(['notifications'])
// Pushes arrive while no window of the app is open.
await page.goto('/icon-192.png')
const session = await page.context().newCDPSession(page)

/**
 * Each push puts the resolver of its own promise here, so pushes must run one after another.
 */
let onHandled = (): void => {}
session.on('BackgroundService.backgroundServiceEventReceived', ({ backgroundServiceEvent }) => {
  if (backgroundServiceEvent.eventName === 'Push event completed') onHandled()
})
const service = 'pushMessaging'
await session.send('BackgroundService.setRecording', { shouldRecord: true, service })
await session.send('BackgroundService.startObserving', { service })

/** The ids of the registered workers in the browser, by scope. */
const workers = new Map<string, string>()
// Listens before the domain is enabled, so that no registration is missed. The scope is cut down
// to its path, such as /bare/, to match what push is called with.
session.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
  for (const { scopeURL, registrationId } of registrations)
    workers.set(new URL(scopeURL).pathname, registrationId)
})
await session.send('ServiceWorker.enable')
await page.evaluate(async (scripts) => {
  for (const [scope, script] of Object.entries(scripts)) {
    const { installing } = await navigator.serviceWorker.register(script, { scope })
    // A state change may lead only to an intermediate state, so the state is checked again after
    // each event until the worker is active.
    while (installing && installing.state !== 'activated')
      await new Promise((later) => installing.addEventListener('statechange', later))
  }
}, SCRIPTS)

/**
 * Pushes to a stopped worker and returns the milliseconds until it has shown its notification. The
 * list is read only afterwards: Chromium drops a notification that is just being displayed.
 */
async function push(scope: string): Promise<number> {
  await session.send('ServiceWorker.stopAllWorkers')
  // Set before the push is delivered, as a completion that came earlier would go unnoticed.
  const handled = new Promise<void>((done) => (onHandled = done))
  const start = performance.now()
  await session.send('ServiceWorker.deliverPushMessage', {
    origin: new URL(stage.server.url).origin,
    registrationId: workers.get(scope)!,
    data: JSON.stringify({ t: 'msg', c: CHAT, ts: Date.now() }),
  })
  await handled
  const taken = performance.now() - start
  const bodies = await page.evaluate(async (path) => {
    const registration = await navigator.serviceWorker.getRegistration(path)
    const shown = (await registration?.getNotifications()) ?? []
    // Leaves the list empty for the next run, so that bodies[0] belongs to the push just made.
    for (const notification of shown) notification.close()
    return shown.map(({ body }) => body)
  }, scope)
  // Checks that the notification shows the name stored for the chat. An empty list fails too,
  // because bodies[0] is then undefined.
  if (!bodies[0]?.includes('Chat 500')) throw new Error(`The chat is not named: ${bodies[0]}`)
  return taken
}

export default bench({
  in: 'node',
  close: () => stage.stop(),
  measures: [
    {
      name: `a push to a stopped worker until its notification is shown, with ${CHATS} chats`,
      atMost: 1.3,
      bare: () => push('/bare/'),
      ours: () => push('/'),
    },
  ],
})
