// @ts-check
/// <reference lib="webworker" />

// The push worker. The browser starts it for a push message, even when no window of the app is open.
// It shows a notification, and opens the chat when the user taps it. It handles no page requests.

/**
 * What a push sender sends. It names no sender and holds no text.
 *
 * @typedef {object} PushPayload
 * @property {unknown} [t] The kind: "reaction", "call", "call-end"; anything else is a message.
 * @property {unknown} [c] The chat's id.
 * @property {unknown} [ts] The message's time, by which repeated pushes are recognised.
 * @property {unknown} [cid] The call's id.
 * @property {unknown} [missed] Whether a call that ended was missed.
 */

const DB_NAME = 'ChatDB'
const ICON = '/icon-192.png'

/** How long a call rings. Until then, its notification stays if the chat is read elsewhere. */
const RING_EXPIRY_MS = 45_000
/** How long a notification waits for the chat's name. */
const NAME_WAIT_MS = 1000

const TEXTS = {
  en: {
    message: 'New message',
    reaction: 'New reaction',
    call: 'Incoming call',
    missed: 'Missed call',
    /** @param {string} name */
    inChat: (name) => `in “${name}”`,
  },
  ru: {
    message: 'Новое сообщение',
    reaction: 'Новая реакция',
    call: 'Входящий звонок',
    missed: 'Пропущенный звонок',
    /** @param {string} name */
    inChat: (name) => `в «${name}»`,
  },
  es: {
    message: 'Mensaje nuevo',
    reaction: 'Reacción nueva',
    call: 'Llamada entrante',
    missed: 'Llamada perdida',
    /** @param {string} name */
    inChat: (name) => `en «${name}»`,
  },
}

/** @type {ServiceWorkerGlobalScope} */
const worker = /** @type {any} */ (globalThis)
const language = (worker.navigator.language ?? '').toLowerCase()
const texts = language.startsWith('ru') ? TEXTS.ru : language.startsWith('es') ? TEXTS.es : TEXTS.en

worker.addEventListener('install', () => void worker.skipWaiting())
worker.addEventListener('activate', (event) => event.waitUntil(worker.clients.claim()))
worker.addEventListener('push', (event) => event.waitUntil(showPush(readPayload(event.data))))
worker.addEventListener('notificationclick', (event) => {
  event.notification.close()
  event.waitUntil(openChat(String(event.notification.data?.chatId ?? '')))
})

/**
 * @param {PushMessageData | null} data
 * @returns {PushPayload}
 */
function readPayload(data) {
  try {
    return Object(data?.json())
  } catch {
    return {}
  }
}

/** @param {PushPayload} payload */
async function showPush({ t: kind, c, ts, cid, missed }) {
  const chatId = typeof c === 'string' ? c : ''
  if (kind !== 'call' && kind !== 'call-end')
    return showMessage(kind === 'reaction', chatId, typeof ts === 'number' ? ts : 0)
  if (typeof cid !== 'string' || !cid) return
  return kind === 'call' ? showCall(chatId, cid) : endCall(chatId, cid, Boolean(missed))
}

/**
 * Each chat has one notification. Several senders may push about the same message, and only the
 * first push rings.
 *
 * @param {boolean} isReaction
 * @param {string} chatId
 * @param {number} ts
 */
async function showMessage(isReaction, chatId, ts) {
  const tag = chatId ? `kiv-chat-${chatId}` : 'kiv-push'
  const [body, shown] = await Promise.all([
    describeChat(chatId),
    worker.registration.getNotifications({ tag }),
  ])
  const isRepeat = ts > 0 && shown.some(({ data }) => data?.ts === ts)
  await show(isReaction ? texts.reaction : texts.message, {
    body,
    tag,
    renotify: !isRepeat,
    data: { chatId, ts },
  })
}

/**
 * @param {string} chatId
 * @param {string} callId
 */
async function showCall(chatId, callId) {
  // A visible app shows the call itself.
  if (await isAppVisible()) return
  await show(texts.call, {
    body: await describeChat(chatId),
    tag: callTag(callId),
    renotify: true,
    requireInteraction: true,
    data: { chatId, ringsUntil: Date.now() + RING_EXPIRY_MS },
  })
}

/**
 * @param {string} chatId
 * @param {string} callId
 * @param {boolean} wasMissed
 */
async function endCall(chatId, callId, wasMissed) {
  const shown = await worker.registration.getNotifications({ tag: callTag(callId) })
  for (const notification of shown) notification.close()
  if (!wasMissed || (await isAppVisible())) return
  await show(texts.missed, {
    body: await describeChat(chatId),
    tag: `kiv-missed-${callId}`,
    data: { chatId },
  })
}

/**
 * The app's own notification of a call has the same tag, so that one replaces the other.
 *
 * @param {string} callId
 */
const callTag = (callId) => `kiv-${callId}`

/**
 * @param {string} title
 * @param {NotificationOptions & { renotify?: boolean }} options
 */
const show = (title, options) =>
  worker.registration.showNotification(title, { icon: ICON, ...options })

const listWindows = () => worker.clients.matchAll({ type: 'window', includeUncontrolled: true })

const isAppVisible = async () =>
  (await listWindows()).some(({ visibilityState }) => visibilityState === 'visible')

/** @param {string} chatId */
async function openChat(chatId) {
  const [window] = await listWindows()
  if (window) {
    window.postMessage({ type: 'kiv-open-chat', chatId })
    await window.focus()
    return
  }
  const path = chatId ? `./?chatId=${encodeURIComponent(chatId)}` : './'
  await worker.clients.openWindow(new URL(path, worker.registration.scope))
}

/** @param {string} chatId */
async function describeChat(chatId) {
  // A browser that refuses storage throws.
  const name = chatId && (await readChatName(chatId).catch(() => ''))
  return name ? texts.inChat(name) : ''
}

/**
 * Reads a chat's name from the app's database. Returns an empty string if there is none, or if it
 * does not come in time: opening the database may wait for an upgrade or a deletion.
 *
 * @param {string} chatId
 * @returns {Promise<string>}
 */
function readChatName(chatId) {
  return new Promise((resolve) => {
    const giveUp = () => resolve('')
    setTimeout(giveUp, NAME_WAIT_MS)
    const opening = indexedDB.open(DB_NAME)
    opening.onerror = giveUp
    // The database does not exist. It must not be created here, so its creation is aborted.
    opening.onupgradeneeded = () => opening.transaction?.abort()
    opening.onsuccess = () => {
      const database = opening.result
      database.onversionchange = () => database.close()
      readTitle(database, chatId).then(resolve, giveUp)
      // Closing waits for the transaction.
      database.close()
    }
  })
}

/**
 * Returns the name that the chat list shows. A direct chat is stored under the name that its creator
 * gave it: that of the other person, who may be this user.
 *
 * @param {IDBDatabase} database
 * @param {string} chatId
 * @returns {Promise<string>}
 */
async function readTitle(database, chatId) {
  const tables = database.transaction(['chats', 'avatars', 'chatIntroductions', 'contacts'])
  const chat = await answerOf(tables.objectStore('chats').get(chatId))
  if (chat?.type !== 'direct') return String(chat?.name ?? '')
  const own = await answerOf(tables.objectStore('avatars').get(String(chat.participantAvatarId)))
  const peer = own && [chat.targetDid, chat.creatorDid].find((did) => did && did !== own.did)
  if (!peer) return ''
  const contact = await answerOf(tables.objectStore('contacts').index('avatarDid').get(peer))
  /** @type {{ avatarDid: string, avatarName?: string }[]} */
  const seats = await answerOf(
    tables.objectStore('chatIntroductions').index('chatId').getAll(chatId),
  )
  const seat = seats.find(({ avatarDid }) => avatarDid === peer)
  return contact?.nickname || seat?.avatarName || (peer === chat.targetDid ? chat.name : '')
}

/**
 * @param {IDBRequest} request
 * @returns {Promise<any>}
 */
const answerOf = (request) =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
