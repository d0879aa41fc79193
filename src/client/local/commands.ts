/*
 * Dispatches named commands from the in-page client to local implementations and answers each with
 * a value or a refusal. A call enters through runCommand, which looks the name up in the COMMANDS
 * table and hands the runner the dependencies, the params and a deadline. Many entries pair a
 * `refuse` check with a `run` step: the check looks at untyped params first, and the run step
 * calls one backend and shapes its result into the answer. Other entries refuse outright because
 * the page does that work itself or cannot do it. The validators at the end return false to let a
 * command through, and a text or a ready refusal to stop it.
 */
import { errorCodeOf } from '@/base/errors'
import { isNonEmptyString, omitNullish } from '@/base/values'
import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { isInviteMode } from '@/protocol/trust/rules'
import { commandDeadline, isJoinByAnnouncement, LONG_COMMAND_DEADLINE_MS } from '../contract/tables'
import type {
  CommandAnswer,
  CommandName,
  CommandParams,
  CommandValues,
  ContractAttachment,
} from '../contract/types'
import { CommandError, refusal, refusalFromError, refusedWith } from './refusals'
import type { CommandBackends } from './backends/command-backends'
import type { LocalClientDeps } from './local-client-deps'
import { retentionRuleFrom } from './retention-rule'
import { SOURCE_COMMANDS } from './source-commands'
import {
  isBlank,
  isMissing,
  checkChatParam,
  checkFileParams,
  checkBooleanParam,
  type ParamError,
  type CommandRunners,
  type CommandSpec,
  defineCommand,
  defineCommandOn,
} from './define-command'

/** Runs one command. Never rejects: any error is returned as a refusal. */
export async function runCommand<Name extends CommandName>(
  deps: LocalClientDeps,
  name: Name,
  params: CommandParams[Name],
): Promise<CommandAnswer<CommandValues[Name]>> {
  // Everything sits inside the try, including the table lookup and the deadline lookup, so a
  // synchronous throw there also becomes a refusal.
  try {
    // Without `deps.commands`, the only commands let through are those in SOURCE_COMMANDS. This
    // comes before the unknown-name check, so in that state an unknown name gets this message too.
    // It also stops entries that never touch `deps.commands`, such as 'sync.set' and
    // 'account.import'.
    if (!deps.commands && !Object.hasOwn(SOURCE_COMMANDS, name))
      return refusal('internal', 'Команды без приёмника')
    // An own-property test, because a plain lookup would also find inherited names: 'toString'
    // would yield a function from Object.prototype instead of this refusal.
    if (!Object.hasOwn(COMMANDS, name)) return refusal('internal', `Неизвестная команда: ${name}`)
    // The `await` is needed: returning the bare promise would leave the try block before it
    // settles, and a rejection would reach the caller. Null or undefined params become an empty
    // object, so validators that destructure their argument report the missing field instead of
    // throwing.
    return await COMMANDS[name](deps, params ?? {}, commandDeadline(name))
  } catch (error) {
    return refusalFromError(error)
  }
}

/** Defines a command that calls one backend, and is refused as "unsupported" without it. */
const withBackend = <Backend extends keyof CommandBackends, Name extends CommandName>(
  backend: Backend,
  spec: CommandSpec<Name, Pick<CommandBackends, Backend>>,
) =>
  defineCommandOn(
    ({ commands }) => (commands && hasBackend(commands, backend) ? commands : undefined),
    'Это окно такого не умеет',
    spec,
  )

/**
 * Type guard that narrows the partial set of backends to the one requested, so a command's `run`
 * sees that single method as present. It runs on each call, not when the table is built.
 */
const hasBackend = <Backend extends keyof CommandBackends>(
  commands: Partial<CommandBackends>,
  backend: Backend,
): commands is Pick<CommandBackends, Backend> => commands[backend] !== undefined

/** Defines a command that does not apply to the in-page client and is always refused. */
const unsupported = (why: string) => () => refusal('unsupported', why)

const NO_FOLDERS = 'В этом окне связки папок держит сама страница, командами узла они не правятся'
const NO_QUEUE = 'В этом окне очередь воспроизведения ведёт сама страница'

/**
 * Number.isFinite does not coerce, so the string '5' fails along with NaN and both infinities.
 * Zero and negative numbers pass, and callers that mind must check the range themselves.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value)
const isAboveZero = (value: unknown): value is number => isNumber(value) && value > 0

/**
 * Relies on `||` stopping at the first problem: the chat is reported before the message. False
 * from the last check means that nothing was wrong, and the checks below chain in the same way.
 */
const checkMessageParams = (params: { chat?: unknown; message?: unknown }): ParamError =>
  checkChatParam(params) || (isMissing(params.message) && 'Нет сообщения')
const checkReactionParams = (params: {
  chat?: unknown
  message?: unknown
  emoji?: unknown
}): ParamError => checkMessageParams(params) || (isMissing(params.emoji) && 'Нет эмодзи')
const checkPoolParam = ({ pool }: { pool?: unknown }): ParamError => isMissing(pool) && 'Нет пула'

/**
 * Exactly one of `chat` and `did` must be given: neither is refused, and so are both together,
 * since the target would be ambiguous. The verb only completes the message, so blocking and
 * unblocking share one rule.
 */
const checkBlockTarget =
  (verb: string) =>
  ({ chat, did }: { chat?: unknown; did?: unknown }): ParamError =>
    (isMissing(chat) && isMissing(did) && 'Нет чата и нет человека') ||
    (!isMissing(chat) && !isMissing(did) && `chat и did вместе — непонятно, что ${verb}`)

const refusalCodeOfPromise = refusedWith('denied', 'not-ready')
const refusalCodeOfInvite = refusedWith('invite-foreign', 'pool-slug-taken', 'invite-expired')

/**
 * The entries are built while the module loads, so `refuse: validateJoin` and `refuse:
 * validateRetention` read those names at once. That works because function declarations are
 * hoisted; as `const` arrows below the table they would throw on import. checkOptionalBoolean may
 * be a `const` down there because it is reached only when a command runs. The spread comes first,
 * so an entry below with the same name would replace the one from SOURCE_COMMANDS.
 */
const COMMANDS: CommandRunners<CommandName> = {
  ...SOURCE_COMMANDS,

  // ── Messages ──
  send: withBackend('send', {
    refuse: (params) => checkChatParam(params) || (isBlank(params.text) && 'Пустое сообщение'),
    run: async (to, params) => ({ messageId: await to.send(params) }),
  }),
  'message.edit': withBackend('editMessage', {
    refuse: checkMessageParams,
    run: (to, params) => to.editMessage(params),
  }),
  'message.delete': withBackend('deleteMessage', {
    refuse: checkMessageParams,
    run: (to, params) => to.deleteMessage(params),
  }),
  'message.forward': withBackend('forwardMessage', {
    refuse: (params) =>
      checkMessageParams(params) || (isMissing(params.to) && 'Нет чата-получателя'),
    run: async (to, params) => ({ messageId: await to.forwardMessage(params) }),
  }),
  'reaction.add': withBackend('addReaction', {
    refuse: checkReactionParams,
    run: (to, params) => to.addReaction(params),
    codeOf: refusalCodeOfPromise,
  }),
  'reaction.remove': withBackend('removeReaction', {
    refuse: checkReactionParams,
    run: (to, params) => to.removeReaction(params),
    codeOf: refusalCodeOfPromise,
  }),
  'receipt.send': withBackend('sendReceipts', {
    // One usable id is enough to go on: the check accepts a mixed list, and `run` drops the rest.
    // For example, ['m1', 7] passes and sends ['m1'], while [7] and an empty list are refused.
    // Keep the same predicate in both places, or `run` could send an empty list.
    refuse: (params) =>
      checkChatParam(params) ||
      (!(Array.isArray(params.messages) && params.messages.some(isNonEmptyString)) &&
        'Нечего подтверждать'),
    run: (to, { chat, messages }) =>
      to.sendReceipts({ chat, messages: messages.filter(isNonEmptyString) }),
    codeOf: refusalCodeOfPromise,
  }),
  'activity.announce': withBackend('announceActivity', {
    refuse: (params) =>
      checkChatParam(params) ||
      (isMissing(params.kind) && 'Нет признака занятости') ||
      checkBooleanParam(params.on),
    run: (to, params) => to.announceActivity(params),
  }),

  // ── Chat state ──
  'chat.read': withBackend('markRead', {
    // Zero is refused here as no position at all, unlike in 'chat.mute', where zero has a meaning.
    refuse: (params) =>
      checkChatParam(params) || (!(isNumber(params.until) && params.until) && 'Нет места в ленте'),
    run: async (to, params) => ({ readAt: await to.markRead(params) }),
  }),
  'chat.pin': withBackend('pinChat', {
    refuse: (params) => checkChatParam(params) || checkBooleanParam(params.pinned),
    // The answer repeats the requested value and is built after the backend has finished, so a
    // failed call never reports the new state. The mute, access, member and pool removal commands
    // follow the same pattern.
    async run(to, { chat, pinned }) {
      await to.pinChat({ chat, pinned })
      return { isPinned: pinned }
    },
  }),
  'chat.mute': withBackend('muteChat', {
    // Zero must pass, because it lifts the mute; hence the test for a finite number and not for a
    // truthy one.
    refuse: (params) =>
      checkChatParam(params) ||
      (!isNumber(params.until) && 'Нужен момент окончания в мс epoch; 0 — снять'),
    async run(to, { chat, until }) {
      await to.muteChat({ chat, until })
      return { mutedUntil: until }
    },
  }),
  'chat.meta': withBackend('updateChatMeta', {
    // Two different refusals: neither field given, or an empty title with no avatar beside it. An
    // empty title next to an avatar is accepted, and `run` then leaves the title out, so the call
    // changes the picture and keeps the name.
    refuse: (params) =>
      checkChatParam(params) ||
      (params.title === undefined &&
        params.avatar === undefined &&
        'Нечего править: ни имени, ни картинки') ||
      (!params.title &&
        params.avatar === undefined &&
        'Пустое имя чата: «убрать название» действия нет'),
    run: (to, { chat, title, avatar }) =>
      to.updateChatMeta({ chat, ...(title && { title }), ...omitNullish({ avatar }) }),
  }),
  'chat.access': withBackend('setInviteMode', {
    refuse: (params) =>
      checkChatParam(params) || (!isInviteMode(params.invite) && 'Неизвестный режим приглашений'),
    async run(to, params) {
      await to.setInviteMode(params)
      return { invite: params.invite }
    },
  }),
  'chat.key.rotate': withBackend('rotateChatKey', {
    refuse: checkChatParam,
    run: async (to, params) => ({ version: await to.rotateChatKey(params) }),
  }),
  'chat.retention': withBackend('setChatRetention', {
    refuse: validateRetention,
    async run(to, params) {
      await to.setChatRetention(params)
      return retentionRuleFrom(params)
    },
  }),
  'chat.leave': withBackend('leave', {
    refuse: checkChatParam,
    run: (to, params) => to.leave(params),
  }),
  'chat.return': withBackend('returnTo', {
    refuse: checkChatParam,
    async run(to, params) {
      // The backend reports a refusal to return as an outcome, not as an exception. 'not-left' and
      // 'key-rotated' double as refusal codes and are thrown unchanged; whatever else is not
      // 'done' ends as 'denied', so a new outcome needs its own branch to be told apart.
      const outcome = await to.returnTo(params)
      if (outcome === 'done') return
      if (outcome === 'not-left')
        throw new CommandError(outcome, 'Чат не покинут или неделя ожидания кончилась')
      if (outcome === 'key-rotated')
        throw new CommandError(outcome, 'После выхода ключ чата сменили')
      throw new CommandError('denied', 'Своё вступление места не откроет')
    },
  }),
  'chat.purge': withBackend('purge', {
    refuse: checkChatParam,
    async run(to, params) {
      // The 'not-left' result is turned into an error, because otherwise the caller would get a
      // success for a chat that was not purged.
      if ((await to.purge(params)) === 'not-left')
        throw new CommandError('not-left', 'Из этого чата не выходили')
    },
  }),
  'timeline.materialize': withBackend('materialize', {
    refuse: ({ chat, limit }) =>
      (isMissing(chat) && 'Нужен чат') || (!isAboveZero(limit) && 'Нужно число строк больше нуля'),
    run: async (to, params) => ({ rows: await to.materialize(params) }),
  }),
  'history.fetch': unsupported('В этом окне историю догоняет своя сверка, просить её нечем'),

  // ── Chats and members ──
  'chat.create': withBackend('createChat', {
    // The invite mode is mandatory for 'basic' encryption alone; for other modes it may be
    // omitted. The two optional flags are checked last and may be absent, but not of another type.
    refuse: (params) =>
      (isBlank(params.name) && 'Нет имени чата') ||
      (isMissing(params.poolSlug) && 'Нет пула') ||
      (isMissing(params.creatorAvatarId) && 'Нет аватара') ||
      (params.encryptionMode === 'basic' &&
        isMissing(params.inviteMode) &&
        'basic-чат обязан назвать режим приглашений') ||
      checkOptionalBoolean('readReceipts', params.readReceipts) ||
      checkOptionalBoolean('reactions', params.reactions),
    run: async (to, params) => ({ chatId: await to.createChat(params) }),
  }),
  'chat.join': withBackend('joinChat', {
    refuse: validateJoin,
    // The cast is safe: validation has already refused joining by announcement.
    run: async (to, params) => ({ chatId: await to.joinChat(params as LinkParams) }),
    codeOf: refusalCodeOfInvite,
  }),
  'invite.create': withBackend('createInvite', {
    refuse: checkChatParam,
    run: async (to, params) => ({ url: await to.createInvite(params) }),
    codeOf: refusedWith('unknown-recipient'),
  }),
  'invite.describe': withBackend('describeInvite', {
    refuse: ({ link }) => isBlank(link) && 'Нет ссылки',
    run: (to, params) => to.describeInvite(params),
    codeOf: refusalCodeOfInvite,
  }),
  'member.grant': withBackend('grantSeat', {
    refuse: (params) => checkChatParam(params) || (isMissing(params.did) && 'Нет участника'),
    async run(to, params) {
      const { chat, did } = params
      // `||` also replaces an empty role with the default. The resolved role is written over the
      // one in params and returned, so the caller learns which role was granted even when it named
      // none.
      const role = params.role || DEFAULT_MEMBER_ROLE
      await to.grantSeat({ ...params, role })
      return { chat, did, role }
    },
  }),
  'member.remove': withBackend('removeMember', {
    refuse: (params) => checkChatParam(params) || (isMissing(params.did) && 'Не назван участник'),
    async run(to, { chat, did }) {
      await to.removeMember({ chat, did })
      return { chat, did }
    },
  }),
  'block.add': withBackend('blockAdd', {
    refuse: checkBlockTarget('блокировать'),
    run: (to, params) => to.blockAdd(params),
  }),
  'block.remove': withBackend('blockRemove', {
    refuse: checkBlockTarget('снимать'),
    run: (to, params) => to.blockRemove(params),
  }),

  // ── Files ──
  'file.send': withBackend('sendFiles', {
    // The order matters: the cheap checks run first, and the database is read only once `chat` and
    // the attachments have passed. If there is no `chats` dependency, the existence check is
    // skipped and the command goes on to the backend.
    refuse: async (params, { chats }) =>
      checkChatParam(params) ||
      validateAttachments(params) ||
      // The cast is safe: the first check has verified that `chat` is a string.
      (chats !== undefined &&
        !(await chats.db.chats.get(params.chat as string)) &&
        refusal('not-found', 'Такого чата нет')),
    run: async (to, params) => ({ fileIds: await to.sendFiles(params) }),
  }),
  'file.info': withBackend('editFileInfo', {
    refuse: (params) => checkFileParams(params) || (!Array.isArray(params.info) && 'Нет описи'),
    async run(to, params) {
      await to.editFileInfo(params)
      return { fileId: params.file }
    },
  }),
  'file.delete': withBackend('deleteFile', {
    refuse: checkFileParams,
    async run(to, params) {
      await to.deleteFile(params)
      return { fileId: params.file }
    },
  }),
  'file.download': withBackend('downloadFile', {
    refuse: checkFileParams,
    async run(to, params) {
      // Waiting for a peer is answered as a success carrying `stalled`, so callers must look at
      // that field before treating the file as downloaded. An empty object means the download
      // finished, and other errors are rethrown to become refusals.
      try {
        await to.downloadFile(params)
        return {}
      } catch (error) {
        const stalled = waitReason(error)
        if (stalled) return { file: params.file, stalled }
        throw error
      }
    },
  }),
  'file.sendInPlace': unsupported(
    'В этом окне файл на месте не отдаётся: описи мест держать негде',
  ),
  'file.hashAt': unsupported(
    'В этом окне хеш файла по пути не считается: файла на диске у окна нет',
  ),
  'media.describeAt': (_, { path }) =>
    refusal(
      'unsupported',
      path
        ? 'В этом окне файл по пути не описывается: файла на диске у окна нет'
        : 'В этом окне состав вложения не разбирается: контейнер читает узел',
    ),
  'file.open': unsupported('Окно отдаёт байты своим кэшем, а не адресом с билетом'),
  'upload.begin': unsupported('Окно держит байты само: принимать их у себя незачем'),

  // ── Device settings, linked folders and the play queue ──
  'autodownload.set': unsupported(
    'В этом окне настройки автозагрузки применяет сама страница, передавать их некому',
  ),
  'device.front': unsupported('В этом окне на присутствие отвечает сама страница'),
  'guard.background': unsupported('Страница всегда на прямой подписке: охраны сторожем у неё нет'),
  'folder.link': unsupported(NO_FOLDERS),
  'folder.update': unsupported(NO_FOLDERS),
  'folder.unlink': unsupported(NO_FOLDERS),
  'folder.run': unsupported(NO_FOLDERS),
  'queue.start': unsupported(NO_QUEUE),
  'queue.next': unsupported(NO_QUEUE),
  'queue.at': unsupported(NO_QUEUE),
  'queue.mode': unsupported(NO_QUEUE),
  'queue.stop': unsupported(NO_QUEUE),

  // ── Collections and pools ──
  'collection.declare': withBackend('declareCollection', {
    // A description is required unless the call sets `delete`, since a deletion has nothing to
    // describe.
    refuse: (params) =>
      checkChatParam(params) ||
      (isMissing(params.name) && 'Нет имени коллекции') ||
      (!params.description && !params.delete && 'Нет описания коллекции'),
    async run(to, params) {
      await to.declareCollection(params)
      return { declarationId: '' }
    },
  }),
  'collection.write': withBackend('writeCollection', {
    // A pointer is accepted only together with a state; a state without a pointer is fine.
    refuse: (params) =>
      checkChatParam(params) ||
      (isMissing(params.name) && 'Нет имени коллекции') ||
      (isMissing(params.key) && 'Нет ключа записи') ||
      (Boolean(params.pointer) && !params.state && 'Указатель без состояния'),
    async run(to, params) {
      await to.writeCollection(params)
      return { recordId: '' }
    },
  }),
  'pool.add': withBackend('addPool', {
    refuse: ({ name, slug, serverUrl, key }) =>
      (isBlank(name) && 'Нет имени пула') ||
      (isBlank(slug) && 'Нет слага пула') ||
      (isBlank(serverUrl) && 'Нет адреса реле') ||
      (isMissing(key) && 'Нет ключа пула'),
    run: async (to, params) => ({ pool: await to.addPool(params) }),
  }),
  'pool.update': withBackend('updatePool', {
    refuse: checkPoolParam,
    run: async (to, params) => ({ pool: await to.updatePool(params) }),
  }),
  'pool.remove': withBackend('removePool', {
    refuse: checkPoolParam,
    async run(to, { pool }) {
      await to.removePool({ pool })
      return { pool }
    },
  }),
  'pool.key': withBackend('poolKey', {
    refuse: checkPoolParam,
    run: async (to, params) => ({ key: await to.poolKey(params) }),
  }),

  // ── Calls ──
  'call.start': withBackend('startCall', {
    refuse: checkChatParam,
    run: (to, params) => to.startCall(params),
  }),
  'call.accept': withBackend('acceptCall', {
    refuse: checkChatParam,
    run: (to, params) => to.acceptCall(params),
  }),
  'call.decline': withBackend('declineCall', {
    refuse: checkChatParam,
    run: (to, params) => to.declineCall(params),
  }),
  'call.leave': withBackend('leaveCall', {
    refuse: checkChatParam,
    run: (to) => to.leaveCall(),
  }),
  'call.mute': withBackend('muteCall', {
    refuse: (params) => checkChatParam(params) || checkBooleanParam(params.on),
    run: (to, params) => to.muteCall(params),
  }),

  // ── Identity and account ──
  'profile.key.rotate': withBackend('rotateProfileKey', {
    run: (to) => to.rotateProfileKey(),
    deadlineMs: LONG_COMMAND_DEADLINE_MS,
  }),
  'sync.set': defineCommand('profile', 'Источник профиля не подключён', {
    refuse: ({ on }) => checkBooleanParam(on),
    async run(profile, { on }) {
      await profile.setSyncEnabled(on)
      return { on }
    },
  }),
  'account.export': withBackend('exportAccount', {
    // Returns a ready refusal instead of a text so that the caller gets 'password-required' and
    // can tell this case from other bad params. 'account.import' below answers a missing password
    // with 'bad-params'.
    refuse: ({ password }) =>
      isMissing(password) && refusal('password-required', 'Нет пароля файла'),
    run: (to, params) => to.exportAccount(params),
    deadlineMs: LONG_COMMAND_DEADLINE_MS,
  }),
  // No deadline: a timeout would tempt the user to start a second import while the first still
  // runs.
  'account.import': ({ account }, { file, password }) => {
    // This entry is a bare runner, not built by the define helpers, so it makes its own checks and
    // ignores the deadline that runCommand passes as a third argument. The result of
    // `account.import` is returned as the answer itself, and a rejection is caught by runCommand.
    if (!account) return refusal('unsupported', 'Импорт учётки этой реализации не подключён')
    if (isBlank(file)) return refusal('bad-params', 'Нет файла учётки')
    if (isMissing(password)) return refusal('bad-params', 'Нет пароля')
    return account.import(file, password)
  },
}

/**
 * Only undefined counts as absent. Null is refused, as are 0, 1 and 'true'.
 */
const checkOptionalBoolean = (name: string, value: unknown): ParamError =>
  value !== undefined && typeof value !== 'boolean' && `${name} — признак да/нет`

/**
 * Taken from the backend's own signature, so the cast in 'chat.join' follows any change to it.
 */
type LinkParams = Parameters<CommandBackends['joinChat']>[0]

/**
 * The announcement form is tested first, so that it gets its own 'unsupported' explanation and not
 * a complaint about a missing link or avatar.
 */
function validateJoin(params: object): ParamError {
  if (isJoinByAnnouncement(params))
    return refusal(
      'unsupported',
      'Вступление по объявлению события — дорога узла: в окне приглашение приходит в самом событии',
    )
  const { link, avatarId } = params as { link?: unknown; avatarId?: unknown }
  return (isBlank(link) && 'Нет ссылки') || (isMissing(avatarId) && 'Нет аватара')
}

type Retention = CommandParams['chat.retention']

function validateRetention({
  chat,
  clear,
  forever,
  days,
  horizonDays: horizon,
}: { [Name in keyof Retention]?: unknown }): ParamError {
  // At least one rule must be named. `clear` and `forever` count only when exactly true, and
  // `days` only above zero, so { days: 0 } names nothing. Any finite horizon counts here, even a
  // negative one, which lets the check further down refuse it with a more exact message.
  const isNamed = clear === true || forever === true || isAboveZero(days) || isNumber(horizon)
  if (isMissing(chat)) return 'Нет чата'
  if (!isNamed) return 'Нужно forever, days, horizonDays или clear'
  // Without a numeric horizon there is nothing for `days` to conflict with, so validation ends
  // here.
  if (!isNumber(horizon)) return false
  if (horizon < 0) return 'horizonDays: отрицательного срока не бывает'
  // With a positive horizon, `days` may not exceed it: days 30 with horizon 7 is a
  // 'rule-conflict', while 7 with 30, or 30 with 30, passes. A horizon of 0 skips the comparison,
  // so days 30 with horizon 0 passes as well.
  return (
    horizon > 0 &&
    isNumber(days) &&
    days > horizon &&
    refusal('rule-conflict', 'правило спорит с собой: потолок хранения меньше пола вытеснения')
  )
}

function validateAttachments(params: { attachments?: unknown; artwork?: unknown }): ParamError {
  // These casts are unchecked; the fields that matter are validated individually below.
  const attachments = (params.attachments ?? []) as readonly ContractAttachment[]
  const artwork = params.artwork as ContractAttachment | undefined
  // Artwork does not count as content: a call with artwork and no attachments is refused.
  if (!attachments.length) return 'Нечего отправлять'
  // The artwork goes through the same blob check as the attachments. The optional chaining turns
  // an item without `bytes` into a refusal instead of a thrown TypeError.
  for (const { bytes } of [...attachments, ...(artwork ? [artwork] : [])])
    if (bytes?.kind !== 'blob') return `Окно читает только блоб, а не ${bytes?.kind}`
  // Positions refer to the attachments list alone, without the artwork, and start at zero.
  const lost = attachments.findIndex(
    ({ part }, at) => part && !isValidPartReference(part, at, attachments),
  )
  // Compared with 0 because findIndex gives -1 when nothing is wrong, while 0 is a real failure of
  // the first attachment; a truthiness test would swap the two.
  return lost >= 0 && `Часть ${lost} ссылается не на обычное вложение раньше неё`
}

/**
 * A part must refer to an already sent file, or to an earlier attachment that is not itself a part.
 */
function isValidPartReference(
  part: object,
  at: number,
  attachments: readonly ContractAttachment[],
): boolean {
  const { of, ofIndex } = part as { of?: unknown; ofIndex?: unknown }
  // Without `ofIndex` there is no position in this list to check, and `of` is not examined here.
  if (ofIndex === undefined) return true
  // `of` and `ofIndex` exclude each other. Fractions, strings and null fail the integer test,
  // which also makes the cast below sound.
  if (of !== undefined || !Number.isInteger(ofIndex)) return false
  const index = ofIndex as number
  // `index < at` rules out references to itself and to later items. Take a plain item at 0, a part
  // at 1 with ofIndex 0 and a part at 2 with ofIndex 1: the first part is valid, the second is
  // not, because item 1 is itself a part.
  return index >= 0 && index < at && !attachments[index]?.part
}

/**
 * Returns the reason if the download is only waiting for a peer, and undefined for a real failure.
 */
function waitReason(error: unknown): string | undefined {
  if (errorCodeOf(error) !== 'stalled') return undefined
  const { reason } = error as { reason?: unknown }
  // The 'stalled' code alone is not enough: with any reason other than these two the result is
  // undefined, and 'file.download' then rethrows the error.
  return reason === 'waiting-sender' || reason === 'waiting-holder' ? reason : undefined
}
