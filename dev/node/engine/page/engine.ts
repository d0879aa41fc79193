// The engine's log is the node's own. This comes first, to record what other modules log.
import '@/storage/journal/install'
import { createPinia, setActivePinia } from 'pinia'
import { currentIdentity } from '@/account/current-user'
import { initialize as readIdentities } from '@/account/identity/identities'
import { fillPorts } from '@/app/wiring'
import { logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import type { CommandName, ViewName, ViewParams } from '@/client/contract/types'
import { hasFolderAccess } from '@/folder-sync/access/has-folder-access'
import { useChatStore } from '@/stores/chat'
import { chatStorePorts } from '@/stores/chat/ports'
import { Refused, textOf, type Frame } from '../../frame'
import { ENGINE_COMMANDS, engineParams, nodeCode, nodeResult } from './command-shapes'
import { describeBytes, readBytes } from './files'
import { NODE_COMMANDS, NODE_VIEWS } from './node-only'
import { VIEW_STATES } from './view-states'

// The app's engine without its screens. The node's process opens this page in a hidden browser, and
// calls it through `globalThis.nodeEngine`.

declare global {
  var nodeEngine: typeof offered
  /** Given by the node's process: takes the state of a watch, as JSON. */
  var showState: (watch: number, state: string) => void
}

type ServedView = keyof typeof VIEW_STATES

const stops = new Map<number, () => void>()

const offered = {
  views: Object.keys({ ...VIEW_STATES, ...NODE_VIEWS }),
  commands: [...ENGINE_COMMANDS, ...Object.keys(NODE_COMMANDS)],

  watch(id: number, view: ServedView, params: Frame): void {
    const show = (state: object) => globalThis.showState(id, JSON.stringify(state))
    if (view === 'timeline') openChat(textOf(params.chat)).catch(logError('[node] opening a chat:'))
    const watchNode = NODE_VIEWS[view]
    if (watchNode) return void stops.set(id, watchNode(params as never, show))
    // The value and its converter belong to the same view.
    const stateOf = VIEW_STATES[view] as (value: unknown) => object
    const stop = useChatStore().facade.watch<ViewName>(
      view,
      // A node lists the parts of files too.
      { ...params, ...(view === 'files' && { includeParts: true }) } as ViewParams[ViewName],
      (value) => show(stateOf(value)),
    )
    stops.set(id, stop)
  },

  describeBytes,
  readBytes,

  unwatch(id: number): void {
    stops.get(id)?.()
    stops.delete(id)
  },

  async command(name: CommandName, params: Frame, origin: 'user' | 'auto'): Promise<string> {
    try {
      const result = await NODE_COMMANDS[name]?.(params)
      if (result) return JSON.stringify({ result })
    } catch (error) {
      if (!(error instanceof Refused)) throw error
      return JSON.stringify({ refusal: { code: error.code, message: error.message } })
    }
    const { facade } = useChatStore()
    const answer = await facade.command(name, await engineParams(name, params), { origin })
    if (name === 'chat.join' && answer.ok) announceJoin(params).catch(logError('[node] joining:'))
    return JSON.stringify(
      answer.ok
        ? { result: nodeResult(name, answer.value) }
        : { refusal: { ...answer, code: nodeCode(answer.code) } },
    )
  },
}

/** Connects and syncs a chat, as the page's own engine does for each chat that is shown. */
async function openChat(chat: string): Promise<void> {
  const self = currentIdentity()
  if (!self) return
  const { pageEngine } = await chatStorePorts.get().loadEngine()
  await pageEngine.ready(self.id)
  await pageEngine.loadCursor(chat)
  await pageEngine.open(chat, self)
  await pageEngine.runHousekeeping(chat, self.id)
}

/** Tells a chat's members of the user, also if the chat is still open from before they left it. */
async function announceJoin({ invite, password }: Frame): Promise<void> {
  const self = currentIdentity()
  const { facade, ensureIntroduced } = useChatStore()
  const link = { link: textOf(invite), password: textOf(password) }
  const answer = await facade.command('invite.describe', link)
  if (!self || !answer.ok) return
  const { chatId, encryptionMode, inviterDid } = answer.value
  // The readers of a public channel are not listed.
  if (chatId && encryptionMode !== 'none')
    await ensureIntroduced(self, chatId, omitNullish({ inviterDid }))
}

setActivePinia(createPinia())
fillPorts()
await readIdentities()
const { connectRelays, startChats, startMessageSearch } = await import('@/app/services')
connectRelays()
await startChats()
void startMessageSearch()
useChatStore()
if (hasFolderAccess())
  import('./folders').then(({ folderSync }) => folderSync()).catch(logError('[node] folders:'))
globalThis.nodeEngine = offered
