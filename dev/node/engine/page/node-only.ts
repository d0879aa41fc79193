import { watchEffect } from 'vue'
import { KeyedQueue } from '@/base/keyed-queue'
import { omitNullish } from '@/base/values'
import { chatState } from '@/chat/chat-state'
import type { ChatRef, ChatRow, CommandName, ViewName } from '@/client/contract/types'
import { hasFolderAccess } from '@/folder-sync/access/has-folder-access'
import { useBuddyBotStore } from '@/stores/buddy-bots'
import { useChatStore } from '@/stores/chat'
import { useSpaceStore } from '@/stores/space'
import { isFrame, Refused, textOf, type Frame } from '../../frame'
import { setAutoDownload, watchDownloads } from './downloads'
import { VIEW_STATES } from './view-states'

// Views and commands that the page's own client leaves to a node. The engine's services do the work.

/** Loaded late, because the engine needs its ports first. */
const loadStickers = () => import('./stickers')

const loadFolders = () => import('./folders')

type Watcher = (params: ChatRef, onState: (state: object) => void) => () => void

export const NODE_VIEWS: { [Name in ViewName]?: Watcher } = {
  /** The page's client lists the chats. How far the user has read each of them is added. */
  chats: (_params, onState) => {
    const { readCursors } = chatState()
    const withReadPosition = async (row: ChatRow): Promise<ChatRow> => {
      const cursor = readCursors.getCursor(row.id) ?? (await readCursors.loadCursor(row.id))
      return { ...row, ...omitNullish({ readAt: cursor?.lastReadTs, late: cursor?.late }) }
    }
    const states = new KeyedQueue()
    return useChatStore().facade.watch('chats', {}, (rows) =>
      states.run('chats', async () =>
        onState(VIEW_STATES.chats(await Promise.all(rows.map(withReadPosition)))),
      ),
    )
  },
  activity: ({ chat }, onState) =>
    watchEffect(() => {
      const activities = chatState().activityService.getActivities(chat)
      onState({
        busy: activities.map(({ senderDid, senderName, activity }) => ({
          id: senderDid,
          name: senderName,
          kind: activity,
        })),
      })
    }),
  downloads: (_params, onState) => watchDownloads(onState),
  ...(hasFolderAccess() && {
    folders(_params: object, onState: (state: object) => void) {
      const stop = loadFolders().then(({ watchFolders }) => watchFolders(onState))
      return () => void stop.then((end) => end())
    },
  }),
  /** The page's client measures the space. The figures that it leaves out are added. */
  space: (_params, onState) =>
    useChatStore().facade.watch('space', {}, async (value) => {
      const { recoverable, onlyHere } = (await useSpaceStore().load()) ?? {}
      onState({ ...value, recoverableBytes: recoverable, onlyHereBytes: onlyHere })
    }),
  keepers: (_params, onState) => {
    const store = useBuddyBotStore()
    void store.initialize()
    return watchEffect(() =>
      onState({ keepers: store.buddyBots.map(({ buddyDid: id, name }) => ({ id, name })) }),
    )
  },
}

/** A handler that returns undefined leaves the command to the page's client. */
export const NODE_COMMANDS: {
  [Name in CommandName]?: (params: Frame) => Promise<Frame | undefined> | Frame
} = {
  /** The hidden browser never loses the focus, so it takes over the one of the user's page. */
  'device.front'({ on }) {
    document.hasFocus = () => on === true
    dispatchEvent(new Event(on ? 'focus' : 'blur'))
    return {}
  },
  'autodownload.set': setAutoDownload,
  'log.note'({ line }) {
    console.info(textOf(line))
    return {}
  },
  async 'keeper.invite'({ chat, keeper, confirmed }) {
    const store = useBuddyBotStore()
    await store.initialize()
    const bot = store.buddyBots.find(({ buddyDid }) => buddyDid === keeper)
    if (!bot) throw new Refused('not_keeper')
    await store.inviteBuddyToChat(bot.id, textOf(chat), { confirmed: confirmed === true })
    return {}
  },
  ...(hasFolderAccess() && {
    'folder.link': async (params: Frame) => (await loadFolders()).linkFolder(params),
    'folder.update': async (params: Frame) => (await loadFolders()).updateFolder(params),
    'folder.unlink': async (params: Frame) => (await loadFolders()).unlinkFolder(params),
    'folder.run': async (params: Frame) => (await loadFolders()).runFolders(params),
    'file.hashAt': async (params: Frame) => (await loadFolders()).hashFileAt(params),
    'file.sendInPlace': async (params: Frame) => (await loadFolders()).sendFileInPlace(params),
  }),
  async 'file.send'(params) {
    return params.sticker ? (await loadStickers()).sendSticker(params) : undefined
  },
  async 'chat.join'({ from }) {
    return isFrame(from) ? (await loadStickers()).joinAnnouncedPack(from) : undefined
  },
}
