import { isNonEmptyString } from '@/base/values'
import { DEFAULT_COMMAND_DEADLINE_MS } from '../contract/tables'
import type {
  CommandAnswer,
  CommandName,
  CommandParams,
  CommandValues,
  Refusal,
} from '../contract/types'
import { type RefusalCodeMapper, refusal, withDeadline } from './refusals'
import type { LocalClientDeps } from './local-client-deps'

export type CommandRunner<Name extends CommandName> = (
  deps: LocalClientDeps,
  params: CommandParams[Name],
  deadlineMs?: number,
) => CommandAnswer<CommandValues[Name]> | Promise<CommandAnswer<CommandValues[Name]>>

export type CommandRunners<Name extends CommandName> = {
  readonly [Each in Name]: CommandRunner<Each>
}

/**
 * A validation result: false if valid, a "bad-params" message, or a full refusal with another code.
 */
export type ParamError = string | Refusal | false

export interface CommandSpec<Name extends CommandName, Source> {
  /**
   * Validates the parameters, which may have any type here. A truthy result refuses the command.
   */
  refuse?: (
    params: Unchecked<CommandParams[Name]>,
    deps: LocalClientDeps,
  ) => ParamError | Promise<ParamError>
  /** Carries out the command. May return void if the command's result can be an empty object. */
  run: (source: Source, params: CommandParams[Name]) => Promise<Value<Name>>
  /** Overrides the shared deadline for a command that only the page gives more time. */
  deadlineMs?: number
  codeOf?: RefusalCodeMapper
}

type Unchecked<Params> = { [Name in keyof Params]?: unknown }
type Value<Name extends CommandName> =
  | CommandValues[Name]
  | (Record<never, never> extends CommandValues[Name] ? void : never)

/**
 * Defines a command that runs on one dependency, and is refused as "unsupported" if that is
 * missing.
 */
export const defineCommand = <Group extends keyof LocalClientDeps, Name extends CommandName>(
  group: Group,
  missing: string,
  spec: CommandSpec<Name, NonNullable<LocalClientDeps[Group]>>,
): CommandRunner<Name> => defineCommandOn((deps) => deps[group] ?? undefined, missing, spec)

/** Like `defineCommand`, but the dependency is whatever `findSource` returns. */
export const defineCommandOn =
  <Name extends CommandName, Source>(
    findSource: (deps: LocalClientDeps) => Source | undefined,
    missing: string,
    { refuse, run, deadlineMs: ownDeadlineMs, codeOf }: CommandSpec<Name, Source>,
  ): CommandRunner<Name> =>
  async (deps, params, deadlineMs = DEFAULT_COMMAND_DEADLINE_MS) => {
    const source = findSource(deps)
    if (!source) return refusal('unsupported', missing)
    const objection = await refuse?.(params as Unchecked<typeof params>, deps)
    if (objection) return toRefusal(objection)
    return withDeadline(
      // The cast is safe: `run` may return void only when an empty object is a valid result.
      async () => ((await run(source, params)) ?? {}) as CommandValues[Name],
      deps.deadlineMs ?? ownDeadlineMs ?? deadlineMs,
      codeOf,
    )
  }

export const toRefusal = (objection: string | Refusal): Refusal =>
  typeof objection === 'string' ? refusal('bad-params', objection) : objection

// ── Shared parameter checks ──

export const isBlank = (text: unknown): boolean => typeof text !== 'string' || !text.trim()
export const isMissing = (text: unknown): boolean => !isNonEmptyString(text)

export const checkChatParam = ({ chat }: { chat?: unknown }): ParamError =>
  isMissing(chat) && 'Нет чата'
export const checkFileParams = (params: { chat?: unknown; file?: unknown }): ParamError =>
  checkChatParam(params) || (isMissing(params.file) && 'Нет файла')
export const checkBooleanParam = (on: unknown): ParamError =>
  typeof on !== 'boolean' && 'Нужно true или false'
