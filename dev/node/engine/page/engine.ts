import { createPinia, setActivePinia } from 'pinia'
import { initialize as readIdentities } from '@/account/identities'
import { fillPorts } from '@/app/wiring'
import type { CommandName, ViewName, ViewParams } from '@/client/contract/types'
import { useChatStore } from '@/stores/chat'
import type { Frame } from '../../frame'
import { ENGINE_COMMANDS, engineParams, nodeCode, nodeResult } from './command-shapes'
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
  views: Object.keys(VIEW_STATES),
  commands: ENGINE_COMMANDS as readonly string[],

  watch(id: number, view: ServedView, params: Frame): void {
    // The value and its converter belong to the same view.
    const stateOf = VIEW_STATES[view] as (value: unknown) => object
    const onValue = (value: unknown) => globalThis.showState(id, JSON.stringify(stateOf(value)))
    const stop = useChatStore().facade.watch<ViewName>(
      view,
      params as ViewParams[ViewName],
      onValue,
    )
    stops.set(id, stop)
  },

  unwatch(id: number): void {
    stops.get(id)?.()
    stops.delete(id)
  },

  async command(name: CommandName, params: Frame, origin: 'user' | 'auto'): Promise<string> {
    const { facade } = useChatStore()
    const answer = await facade.command(name, engineParams(name, params), { origin })
    return JSON.stringify(
      answer.ok
        ? { result: nodeResult(name, answer.value) }
        : { refusal: { ...answer, code: nodeCode(answer.code) } },
    )
  },
}

// The development server asks for a reload when code has changed, which would end all watches.
import.meta.hot?.on('vite:beforeFullReload', () => {
  throw new Error('The engine keeps running the old code until the node is restarted')
})

setActivePinia(createPinia())
fillPorts()
await readIdentities()
const { connectRelays, startChats, startMessageSearch } = await import('@/app/services')
connectRelays()
await startChats()
void startMessageSearch()
useChatStore()
globalThis.nodeEngine = offered
