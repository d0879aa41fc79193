import { isNonEmptyString } from '@/protocol/encoding'
import { DEFAULT_COMMAND_DEADLINE_MS } from '../contract/tables'
import type {
  CommandAnswer,
  CommandName,
  CommandParams,
  CommandValues,
  Refusal,
} from '../contract/types'
import { type CodeOf, refusal, withDeadline } from './deadline'
import type { LocalClientDeps } from './deps'

export type Runner<Name extends CommandName> = (
  deps: LocalClientDeps,
  params: CommandParams[Name],
) => CommandAnswer<CommandValues[Name]> | Promise<CommandAnswer<CommandValues[Name]>>

export type Runners<Name extends CommandName> = { readonly [Each in Name]: Runner<Each> }

/** What is wrong, in words; a whole refusal when its code is not "bad-params". */
export type Objection = string | Refusal | false

interface Work<Name extends CommandName, Source> {
  /** The first objection stops the command. Types promise nothing yet. */
  refuse?: (
    params: Unchecked<CommandParams[Name]>,
    deps: LocalClientDeps,
  ) => Objection | Promise<Objection>
  /** Answers nothing where the value is empty. */
  run: (source: Source, params: CommandParams[Name]) => Promise<Value<Name>>
  deadlineMs?: number
  codeOf?: CodeOf
}

type Unchecked<Params> = { [Name in keyof Params]?: unknown }
type Value<Name extends CommandName> =
  | CommandValues[Name]
  | (Record<never, never> extends CommandValues[Name] ? void : never)

/** A command that one group of the record does. Without that group it is refused. */
export const served =
  <Group extends keyof LocalClientDeps, Name extends CommandName>(
    group: Group,
    missing: string,
    { refuse, run, deadlineMs, codeOf }: Work<Name, NonNullable<LocalClientDeps[Group]>>,
  ): Runner<Name> =>
  async (deps, params) => {
    const source = deps[group]
    if (!source) return refusal('unsupported', missing)
    const objection = await refuse?.(params as Unchecked<typeof params>, deps)
    if (objection) return refused(objection)
    return withDeadline(
      // Only a value that may be empty is given as nothing.
      async () => ((await run(source, params)) ?? {}) as CommandValues[Name],
      deps.deadlineMs ?? deadlineMs ?? DEFAULT_COMMAND_DEADLINE_MS,
      codeOf,
    )
  }

export const refused = (objection: string | Refusal): Refusal =>
  typeof objection === 'string' ? refusal('bad-params', objection) : objection

// ── What many commands look at ──

export const isBlank = (text: unknown): boolean => typeof text !== 'string' || !text.trim()
export const isMissing = (text: unknown): boolean => !isNonEmptyString(text)

export const noChat = ({ chat }: { chat?: unknown }): Objection => isMissing(chat) && 'Нет чата'
export const noFile = (params: { chat?: unknown; file?: unknown }): Objection =>
  noChat(params) || (isMissing(params.file) && 'Нет файла')
export const noFlag = (on: unknown): Objection => typeof on !== 'boolean' && 'Нужно true или false'
