import { ChatPromiseRefusal } from '@/chat/membership/promises'
import { isNonEmptyString, omitNullish } from '@/protocol/encoding'
import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { isInviteMode } from '@/protocol/trust/rules'
import { isJoinByAnnouncement, LONG_COMMAND_DEADLINE_MS } from '../contract/tables'
import type {
  CommandAnswer,
  CommandName,
  CommandParams,
  CommandValues,
  ContractAttachment,
} from '../contract/types'
import { type CodeOf, failure, refusal, RefusedWork } from './deadline'
import type { CommandBackends, LocalClientDeps } from './deps'
import { GROUP_COMMANDS } from './group-commands'
import {
  isBlank,
  isMissing,
  noChat,
  noFile,
  noFlag,
  type Objection,
  type Runners,
  served,
} from './work'

/** Runs one command. Whatever happens, the answer tells. */
export async function runCommand<Name extends CommandName>(
  deps: LocalClientDeps,
  name: Name,
  params: CommandParams[Name],
): Promise<CommandAnswer<CommandValues[Name]>> {
  try {
    if (!deps.commands && !Object.hasOwn(GROUP_COMMANDS, name))
      return refusal('internal', 'Команды без приёмника')
    if (!Object.hasOwn(COMMANDS, name)) return refusal('internal', `Неизвестная команда: ${name}`)
    return await COMMANDS[name](deps, params ?? {})
  } catch (error) {
    return failure(error)
  }
}

/** Has the work done by the group `commands`. */
const done = <Name extends CommandName>(work: Parameters<typeof served<'commands', Name>>[2]) =>
  served<'commands', Name>('commands', 'Команды без приёмника', work)

/** For what makes no sense in the page. */
const unsupported = (why: string) => () => refusal('unsupported', why)

const NO_FOLDERS = 'В этом окне связки папок держит сама страница, командами узла они не правятся'
const NO_QUEUE = 'В этом окне очередь воспроизведения ведёт сама страница'

const isNumber = (value: unknown): value is number => Number.isFinite(value)
const isAboveZero = (value: unknown): value is number => isNumber(value) && value > 0

const noMessage = (params: { chat?: unknown; message?: unknown }): Objection =>
  noChat(params) || (isMissing(params.message) && 'Нет сообщения')
const noEmoji = (params: { chat?: unknown; message?: unknown; emoji?: unknown }): Objection =>
  noMessage(params) || (isMissing(params.emoji) && 'Нет эмодзи')
const noPool = ({ pool }: { pool?: unknown }): Objection => isMissing(pool) && 'Нет пула'

const notOneTarget =
  (verb: string) =>
  ({ chat, did }: { chat?: unknown; did?: unknown }): Objection =>
    (isMissing(chat) && isMissing(did) && 'Нет чата и нет человека') ||
    (!isMissing(chat) && !isMissing(did) && `chat и did вместе — непонятно, что ${verb}`)

const refusalCodeOfPromise: CodeOf = (error) => {
  if (!(error instanceof ChatPromiseRefusal)) return undefined
  return error.verdict === 'deny' ? 'denied' : 'not-ready'
}

/** By name: what reads invites is loaded only when there is one. */
const refusalCodeOfInvite: CodeOf = (error) => {
  if (!(error instanceof Error)) return undefined
  if (error.name === 'ForeignPersonalInviteError') return 'invite-foreign'
  return error.name === 'ExpiredInviteError' ? 'invite-expired' : undefined
}

const COMMANDS: Runners<CommandName> = {
  ...GROUP_COMMANDS,

  // ── Messages ──
  send: done({
    refuse: (params) => noChat(params) || (isBlank(params.text) && 'Пустое сообщение'),
    run: async (to, params) => ({ messageId: await to.send(params) }),
  }),
  'message.edit': done({ refuse: noMessage, run: (to, params) => to.editMessage(params) }),
  'message.delete': done({ refuse: noMessage, run: (to, params) => to.deleteMessage(params) }),
  'message.forward': done({
    refuse: (params) => noMessage(params) || (isMissing(params.to) && 'Нет чата-получателя'),
    run: async (to, params) => ({ messageId: await to.forwardMessage(params) }),
  }),
  'reaction.add': done({
    refuse: noEmoji,
    run: (to, params) => to.addReaction(params),
    codeOf: refusalCodeOfPromise,
  }),
  'reaction.remove': done({
    refuse: noEmoji,
    run: (to, params) => to.removeReaction(params),
    codeOf: refusalCodeOfPromise,
  }),
  'receipt.send': done({
    refuse: (params) =>
      noChat(params) ||
      (!(Array.isArray(params.messages) && params.messages.some(isNonEmptyString)) &&
        'Нечего подтверждать'),
    run: (to, { chat, messages }) =>
      to.sendReceipts({ chat, messages: messages.filter(isNonEmptyString) }),
    codeOf: refusalCodeOfPromise,
  }),
  'activity.announce': done({
    refuse: (params) =>
      noChat(params) || (isMissing(params.kind) && 'Нет признака занятости') || noFlag(params.on),
    run: (to, params) => to.announceActivity(params),
  }),

  // ── The state of a chat ──
  'chat.read': done({
    refuse: (params) =>
      noChat(params) || (!(isNumber(params.until) && params.until) && 'Нет места в ленте'),
    run: async (to, params) => ({ readAt: await to.markRead(params) }),
  }),
  'chat.pin': done({
    refuse: (params) => noChat(params) || noFlag(params.pinned),
    async run(to, { chat, pinned }) {
      await to.pinChat({ chat, pinned })
      return { isPinned: pinned }
    },
  }),
  'chat.mute': done({
    refuse: (params) =>
      noChat(params) || (!isNumber(params.until) && 'Нужен момент окончания в мс epoch; 0 — снять'),
    async run(to, { chat, until }) {
      await to.muteChat({ chat, until })
      return { mutedUntil: until }
    },
  }),
  'chat.meta': done({
    refuse: (params) =>
      noChat(params) ||
      (params.title === undefined &&
        params.avatar === undefined &&
        'Нечего править: ни имени, ни картинки') ||
      (!params.title &&
        params.avatar === undefined &&
        'Пустое имя чата: «убрать название» действия нет'),
    run: (to, { chat, title, avatar }) =>
      to.updateChatMeta({ chat, ...(title && { title }), ...omitNullish({ avatar }) }),
  }),
  'chat.access': done({
    refuse: (params) =>
      noChat(params) || (!isInviteMode(params.invite) && 'Неизвестный режим приглашений'),
    async run(to, params) {
      await to.setInviteMode(params)
      return { invite: params.invite }
    },
  }),
  'chat.key.rotate': done({
    refuse: noChat,
    run: async (to, params) => ({ version: await to.rotateChatKey(params) }),
  }),
  'chat.retention': done({
    refuse: retentionObjection,
    async run(to, params) {
      await to.setChatRetention(params)
      return retentionSet(params)
    },
  }),
  'chat.leave': done({ refuse: noChat, run: (to, params) => to.leave(params) }),
  'chat.return': done({
    refuse: noChat,
    async run(to, params) {
      const outcome = await to.returnTo(params)
      if (outcome === 'done') return
      if (outcome === 'not-left')
        throw new RefusedWork(outcome, 'Чат не покинут или неделя ожидания кончилась')
      if (outcome === 'key-rotated')
        throw new RefusedWork(outcome, 'После выхода ключ чата сменили')
      throw new RefusedWork('denied', 'Своё вступление места не откроет')
    },
  }),
  'chat.purge': done({
    refuse: noChat,
    async run(to, params) {
      if ((await to.purge(params)) === 'not-left')
        throw new RefusedWork('not-left', 'Из этого чата не выходили')
    },
    deadlineMs: LONG_COMMAND_DEADLINE_MS,
  }),
  'timeline.materialize': done({
    refuse: ({ chat, limit }) =>
      (isMissing(chat) && 'Нужен чат') || (!isAboveZero(limit) && 'Нужно число строк больше нуля'),
    run: async (to, params) => ({ rows: await to.materialize(params) }),
  }),
  'history.fetch': unsupported('В этом окне историю догоняет своя сверка, просить её нечем'),

  // ── Chats and members ──
  'chat.create': done({
    refuse: (params) =>
      (isBlank(params.name) && 'Нет имени чата') ||
      (isMissing(params.poolSlug) && 'Нет пула') ||
      (isMissing(params.creatorAvatarId) && 'Нет аватара') ||
      (params.encryptionMode === 'basic' &&
        isMissing(params.inviteMode) &&
        'basic-чат обязан назвать режим приглашений') ||
      notFlagged('readReceipts', params.readReceipts) ||
      notFlagged('reactions', params.reactions),
    run: async (to, params) => ({ chatId: await to.createChat(params) }),
  }),
  'chat.join': done({
    refuse: joinObjection,
    // Announcements were refused.
    run: async (to, params) => ({ chatId: await to.joinChat(params as LinkParams) }),
    codeOf: refusalCodeOfInvite,
  }),
  'invite.create': done({
    refuse: noChat,
    run: async (to, params) => ({ url: await to.createInvite(params) }),
  }),
  'invite.describe': done({
    refuse: ({ link }) => isBlank(link) && 'Нет ссылки',
    run: (to, params) => to.describeInvite(params),
    codeOf: refusalCodeOfInvite,
  }),
  'member.grant': done({
    refuse: (params) => noChat(params) || (isMissing(params.did) && 'Нет участника'),
    async run(to, params) {
      const { chat, did } = params
      const role = params.role || DEFAULT_MEMBER_ROLE
      await to.grantSeat({ ...params, role })
      return { chat, did, role }
    },
  }),
  'member.remove': done({
    refuse: (params) => noChat(params) || (isMissing(params.did) && 'Не назван участник'),
    async run(to, { chat, did }) {
      await to.removeMember({ chat, did })
      return { chat, did }
    },
  }),
  'block.add': done({
    refuse: notOneTarget('блокировать'),
    run: (to, params) => to.blockAdd(params),
    deadlineMs: LONG_COMMAND_DEADLINE_MS,
  }),
  'block.remove': done({
    refuse: notOneTarget('снимать'),
    run: (to, params) => to.blockRemove(params),
  }),

  // ── Files ──
  'file.send': done({
    refuse: async (params, { chats }) =>
      noChat(params) ||
      filesObjection(params) ||
      // The check before this one knows the chat for a text.
      (chats !== undefined &&
        !(await chats.db.chats.get(params.chat as string)) &&
        refusal('not-found', 'Такого чата нет')),
    run: async (to, params) => ({ fileIds: await to.sendFiles(params) }),
  }),
  'file.info': done({
    refuse: (params) => noFile(params) || (!Array.isArray(params.info) && 'Нет описи'),
    async run(to, params) {
      await to.editFileInfo(params)
      return { fileId: params.file }
    },
  }),
  'file.delete': done({
    refuse: noFile,
    async run(to, params) {
      await to.deleteFile(params)
      return { fileId: params.file }
    },
  }),
  'file.download': done({
    refuse: noFile,
    async run(to, params) {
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

  // ── The device, its folders and its play queue ──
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
  'collection.declare': done({
    refuse: (params) =>
      noChat(params) ||
      (isMissing(params.name) && 'Нет имени коллекции') ||
      (!params.description && !params.delete && 'Нет описания коллекции'),
    async run(to, params) {
      await to.declareCollection(params)
      return { declarationId: '' }
    },
  }),
  'collection.write': done({
    refuse: (params) =>
      noChat(params) ||
      (isMissing(params.name) && 'Нет имени коллекции') ||
      (isMissing(params.key) && 'Нет ключа записи') ||
      (Boolean(params.pointer) && !params.state && 'Указатель без состояния'),
    async run(to, params) {
      await to.writeCollection(params)
      return { recordId: '' }
    },
  }),
  'pool.add': done({
    refuse: ({ name, slug, serverUrl, key }) =>
      (isBlank(name) && 'Нет имени пула') ||
      (isBlank(slug) && 'Нет слага пула') ||
      (isBlank(serverUrl) && 'Нет адреса реле') ||
      (isMissing(key) && 'Нет ключа пула'),
    run: async (to, params) => ({ pool: await to.addPool(params) }),
  }),
  'pool.update': done({
    refuse: noPool,
    run: async (to, params) => ({ pool: await to.updatePool(params) }),
  }),
  'pool.remove': done({
    refuse: noPool,
    async run(to, { pool }) {
      await to.removePool({ pool })
      return { pool }
    },
  }),
  'pool.key': done({
    refuse: noPool,
    run: async (to, params) => ({ key: await to.poolKey(params) }),
  }),

  // ── Calls ──
  'call.start': done({ refuse: noChat, run: (to, params) => to.startCall(params) }),
  'call.accept': done({ refuse: noChat, run: (to, params) => to.acceptCall(params) }),
  'call.decline': done({ refuse: noChat, run: (to, params) => to.declineCall(params) }),
  'call.leave': done({ refuse: noChat, run: (to, params) => to.leaveCall(params) }),
  'call.mute': done({
    refuse: (params) => noChat(params) || noFlag(params.on),
    run: (to, params) => to.muteCall(params),
  }),

  // ── Identity and account ──
  'profile.key.rotate': done({
    run: (to) => to.rotateProfileKey(),
    deadlineMs: LONG_COMMAND_DEADLINE_MS,
  }),
  'sync.set': served('profile', 'Источник профиля не подключён', {
    refuse: ({ on }) => noFlag(on),
    async run(profile, { on }) {
      await profile.setSyncEnabled(on)
      return { on }
    },
  }),
  'account.export': done({
    refuse: ({ password }) =>
      isMissing(password) && refusal('password-required', 'Нет пароля файла'),
    run: async (to, params) => ({ file: await to.exportAccount(params) }),
    deadlineMs: LONG_COMMAND_DEADLINE_MS,
  }),
  // However long it takes: nobody should start it twice.
  'account.import': ({ account }, { file, password }) => {
    if (!account) return refusal('unsupported', 'Импорт учётки этой реализации не подключён')
    if (isBlank(file)) return refusal('bad-params', 'Нет файла учётки')
    if (isMissing(password)) return refusal('bad-params', 'Нет пароля')
    return account.import(file, password)
  },
}

const notFlagged = (name: string, value: unknown): Objection =>
  value !== undefined && typeof value !== 'boolean' && `${name} — признак да/нет`

type LinkParams = Parameters<CommandBackends['joinChat']>[0]

function joinObjection(params: object): Objection {
  if (isJoinByAnnouncement(params))
    return refusal(
      'unsupported',
      'Вступление по объявлению события — дорога узла: в окне приглашение приходит в самом событии',
    )
  const { link, avatarId } = params as { link?: unknown; avatarId?: unknown }
  return (isBlank(link) && 'Нет ссылки') || (isMissing(avatarId) && 'Нет аватара')
}

type Retention = CommandParams['chat.retention']

function retentionObjection({
  chat,
  clear,
  forever,
  days,
  horizonDays: horizon,
}: { [Name in keyof Retention]?: unknown }): Objection {
  const isNamed = clear === true || forever === true || isAboveZero(days) || isNumber(horizon)
  if (isMissing(chat)) return 'Нет чата'
  if (!isNamed) return 'Нужно forever, days, horizonDays или clear'
  if (!isNumber(horizon)) return false
  if (horizon < 0) return 'horizonDays: отрицательного срока не бывает'
  return (
    horizon > 0 &&
    isNumber(days) &&
    days > horizon &&
    refusal('rule-conflict', 'правило спорит с собой: потолок хранения меньше пола вытеснения')
  )
}

function retentionSet({ clear, forever, days, horizonDays }: Retention) {
  if (clear) return {}
  const horizon = isAboveZero(horizonDays) && { horizonDays }
  if (forever) return { forever: true, ...horizon }
  return { ...(isAboveZero(days) && { days }), ...horizon }
}

function filesObjection(params: { attachments?: unknown; artwork?: unknown }): Objection {
  // Members that are missing or of another kind are looked at one by one.
  const attachments = (params.attachments ?? []) as readonly ContractAttachment[]
  const artwork = params.artwork as ContractAttachment | undefined
  if (!attachments.length) return 'Нечего отправлять'
  for (const { bytes } of [...attachments, ...(artwork ? [artwork] : [])])
    if (bytes?.kind !== 'blob') return `Окно читает только блоб, а не ${bytes?.kind}`
  const lost = attachments.findIndex(({ part }, at) => part && !isPartBefore(part, at, attachments))
  return lost >= 0 && `Часть ${lost} ссылается не на обычное вложение раньше неё`
}

/** A part belongs to a file that was sent before, or to an earlier attachment that is no part. */
function isPartBefore(
  part: object,
  at: number,
  attachments: readonly ContractAttachment[],
): boolean {
  const { of, ofIndex } = part as { of?: unknown; ofIndex?: unknown }
  if (ofIndex === undefined) return true
  if (of !== undefined || !Number.isInteger(ofIndex)) return false
  const index = ofIndex as number
  return index >= 0 && index < at && !attachments[index]?.part
}

/** Why a download waits for somebody; nothing when it failed. By name, as files are loaded later. */
function waitReason(error: unknown): string | undefined {
  if (!(error instanceof Error) || error.name !== 'DownloadStalledError') return undefined
  const { reason } = error as Error & { reason?: unknown }
  return reason === 'waiting-sender' || reason === 'waiting-holder' ? reason : undefined
}
