import { sleep } from '@/base/sleep'
import type {
  CommandAnswer,
  CommandName,
  CommandParams,
  CommandValues,
  ContractClient,
  RefusalCode,
  ViewName,
  ViewParams,
  ViewValues,
} from '@/client/contract/types'

type Answer<Name extends CommandName> = (params: CommandParams[Name]) => CommandValues[Name]

interface Watch {
  view: ViewName
  params: ViewParams[ViewName]
  deliver: (value: unknown) => void
}

/** A fake messaging client whose results are controlled by the test. */
export interface FakeContract {
  client: ContractClient
  /** The commands received, in order. */
  asked: { name: CommandName; params: CommandParams[CommandName]; origin: string | undefined }[]
  /** Returns the parameters of the view's active watches. */
  watched: <Name extends ViewName>(view: Name) => ViewParams[Name][]

  /** Sets the function that computes a command's result. The default result is an empty object. */
  answer: <Name extends CommandName>(name: Name, answer: Answer<Name>) => void
  /** Refuses a command the next `times` times, or always. */
  refuse: (name: CommandName, code: RefusalCode, times?: number) => void
  /** Delays a command's result by `ms` milliseconds. */
  delay: (name: CommandName, ms: number) => void
  /** Makes new watches of the view deliver nothing until a value is pushed. */
  hold: (view: ViewName) => void
  /**
   * Delivers a value to all watches of the view, and makes it the initial value of later ones. A
   * function computes the value from each watch's parameters, and returns undefined to skip that
   * watch.
   */
  push: <Name extends ViewName>(
    view: Name,
    value: ViewValues[Name] | ((params: ViewParams[Name]) => ViewValues[Name] | undefined),
  ) => void
  /** Says that a view or command is not supported. Watching such a view throws. */
  leaveUnsupported: (name: ViewName | CommandName) => void
}

export function fakeContract(): FakeContract {
  const answers = new Map<CommandName, (params: never) => unknown>()
  const refusals = new Map<CommandName, { code: RefusalCode; times: number }>()
  const delays = new Map<CommandName, number>()
  const values = new Map<ViewName, (params: never) => unknown>()
  const held = new Set<ViewName>()
  const unsupported = new Set<ViewName | CommandName>()
  const watches = new Set<Watch>()
  const named = new Map<string, () => void>()
  const asked: FakeContract['asked'] = []

  const liveOf = (view: ViewName): Watch[] => [...watches].filter((each) => each.view === view)

  function deliverCurrent({ view, params, deliver }: Watch): void {
    const value = values.get(view)?.(params as never)
    if (value !== undefined) deliver(value)
  }

  function answerTo(name: CommandName, params: CommandParams[CommandName]): CommandAnswer {
    const refusal = refusals.get(name)
    if (refusal && refusal.times-- > 0)
      return { ok: false, code: refusal.code, message: `${name}: ${refusal.code}` }
    return { ok: true, value: answers.get(name)?.(params as never) ?? {} }
  }

  const client: ContractClient = {
    contract: 'kiv-client/1',
    supports: (name) => !unsupported.has(name),
    supportsViewOption: (view, option) => view === 'timeline' && option === 'win',
    supportsOption: () => true,
    onAnnounced(listener) {
      listener()
      return () => {}
    },

    async command<Name extends CommandName>(
      name: Name,
      params: CommandParams[Name],
      { origin }: { origin?: string } = {},
    ) {
      asked.push({ name, params, origin })
      const ms = delays.get(name)
      if (ms) await sleep(ms)
      return answerTo(name, params) as CommandAnswer<CommandValues[Name]>
    },

    watch(view, params, onValue, { as } = {}) {
      if (unsupported.has(view)) throw new Error(`View ${view} has no source`)
      if (as) named.get(as)?.()
      const watch: Watch = { view, params, deliver: (value) => onValue(value as never) }
      watches.add(watch)
      const stop = () => void watches.delete(watch)
      if (as) named.set(as, stop)
      if (!held.has(view)) deliverCurrent(watch)
      return stop
    },
  }

  return {
    client,
    asked,
    watched: <Name extends ViewName>(view: Name) =>
      liveOf(view).map(({ params }) => params) as ViewParams[Name][],
    answer: (name, answer) => void answers.set(name, answer as (params: never) => unknown),
    refuse: (name, code, times = Infinity) => void refusals.set(name, { code, times }),
    delay: (name, ms) => void delays.set(name, ms),
    hold: (view) => void held.add(view),
    push(view, value) {
      values.set(
        view,
        typeof value === 'function' ? (value as (params: never) => unknown) : () => value,
      )
      for (const watch of liveOf(view)) deliverCurrent(watch)
    },
    leaveUnsupported: (name) => void unsupported.add(name),
  }
}
