/*
 * Checks the parameters the page gives for a command and rebuilds them as the plain object a node
 * takes, with one table entry per command name. An entry runs its checks in order, and the first
 * that fails throws, so nothing is built from bad input. What passes is copied into a new object
 * by name, often through small helpers shared by commands that need the same members. The choice
 * between `given` and `defined` matters throughout: the first drops false, zero and empty values,
 * the second drops only undefined. No state is kept between calls.
 */
import { omitNullish } from '@/base/values'
import { isJoinByAnnouncement } from '../../contract/tables'
import type { CommandName, CommandParams, ContractClient } from '../../contract/types'
import { defined, demand, given, type NodeParams } from './command-outcome'
import { fileSendParams } from './file-send'

/** Whether the node accepts an optional parameter of a command. */
type OptionCheck = ContractClient['supportsOption']

/**
 * Mapped over the command names, so a new command does not compile until it has an entry. An entry
 * that sends no optional parameter can leave out the second argument.
 */
type ParamsTable = {
  readonly [Name in CommandName]: (
    params: CommandParams[Name],
    supportsOption: OptionCheck,
  ) => NodeParams
}

/**
 * Anything that is not a string counts as blank, and so does a string of spaces. It only tests:
 * callers that want the trimmed text must trim it themselves.
 */
const isBlank = (text: unknown): boolean => typeof text !== 'string' || !text.trim()
/**
 * `Number.isFinite` does not convert, so the string "5", NaN and Infinity are refused. Zero
 * passes, which "chat.mute" needs.
 */
const isTime = (value: unknown): boolean => Number.isFinite(value) && Number(value) >= 0

/**
 * An empty id is refused like a missing one.
 */
const needChat = ({ chat }: { chat?: string | undefined }): void => demand(chat, 'Нет чата')

function ofChat({ chat }: { chat: string }): NodeParams {
  needChat({ chat })
  return { chat }
}

/**
 * Gives back a new object with just the two ids, so that callers can spread it without letting the
 * other parameters through. With both ids missing, the error names the chat, which is checked
 * first.
 */
function ofMessage(params: { chat: string; message: string }): NodeParams {
  needChat(params)
  demand(params.message, 'Нет сообщения')
  return { chat: params.chat, message: params.message }
}

function ofReaction(params: { chat: string; message: string; emoji: string }): NodeParams {
  const target = ofMessage(params)
  demand(params.emoji, 'Нет эмодзи')
  return { ...target, emoji: params.emoji }
}

function ofFile(params: { chat: string; file: string }): NodeParams {
  needChat(params)
  demand(params.file, 'Нет файла')
  return { chat: params.chat, file: params.file }
}

function ofMember(params: { chat: string; did: string }): NodeParams {
  needChat(params)
  demand(params.did, 'Не назван участник')
  return { chat: params.chat, did: params.did }
}

function ofPool({ pool }: { pool: string }): NodeParams {
  demand(pool, 'Не назван пул')
  return { pool }
}

function ofKnock({ id }: { id: string }): NodeParams {
  demand(id, 'Нет стука')
  return { id }
}

function ofLink({ link }: { link: string }): NodeParams {
  demand(link, 'Не названа связка')
  return { link }
}

const nothing = (): NodeParams => ({})

const isFlag = (value: unknown): boolean => typeof value === 'boolean'

/** Turns the page's parameters into the node's. Throws `CommandRefused` if one is missing. */
export const commandParams: ParamsTable = {
  send(params) {
    const { chat, text, replyTo, quote, format } = params
    needChat(params)
    demand(!isBlank(text), 'Пустое сообщение')
    // A quote goes out only together with the message it is from: without `replyTo` the expression
    // is falsy and `given` drops it. The text itself is sent as typed, outer spaces included.
    return { chat, text, ...given({ replyTo, quote: replyTo && quote, format }) }
  },
  'message.edit': (params) => ({
    ...ofMessage(params),
    text: params.text,
    format: params.format ?? '',
  }),
  'message.delete': ofMessage,
  'message.forward'(params) {
    const target = ofMessage(params)
    demand(params.to, 'Нет чата-получателя')
    return { ...target, to: params.to }
  },
  'reaction.add': ofReaction,
  'reaction.remove': ofReaction,
  'receipt.send'(params) {
    needChat(params)
    // Empty ids are dropped before the count, so a list such as ["", ""] is refused as having
    // nothing to confirm.
    const messages = params.messages.filter(Boolean)
    demand(messages.length, 'Нечего подтверждать')
    return { chat: params.chat, messages }
  },
  'activity.announce'(params) {
    needChat(params)
    demand(params.kind, 'Нет признака занятости')
    // False is a real answer here, so the type is checked and not the truth of the value.
    demand(isFlag(params.on), 'Нужно true или false')
    return { chat: params.chat, kind: params.kind, on: params.on }
  },

  'chat.read'({ chat, until, lateRead }, supportsOption) {
    needChat({ chat })
    // The unit is microseconds, while "chat.mute" takes milliseconds. `isTime` cannot tell them
    // apart, so the caller has to get it right.
    demand(isTime(until), 'Нужно время события в мкс')
    // Spreading false adds nothing, so a node that does not accept `lateRead` gets only `chat` and
    // `until`, and the command still goes through.
    return {
      chat,
      until,
      ...(supportsOption('chat.read', 'lateRead') && omitNullish({ lateRead })),
    }
  },
  'chat.pin'(params) {
    needChat(params)
    demand(isFlag(params.pinned), 'Нужно true или false')
    return { chat: params.chat, pinned: params.pinned }
  },
  'chat.mute'(params) {
    needChat(params)
    demand(isTime(params.until), 'Нужен момент окончания в мс epoch; 0 — снять')
    // Put in directly because `given` would drop the 0 that ends the mute.
    return { chat: params.chat, until: params.until }
  },
  'chat.meta'(params) {
    needChat(params)
    const { title, avatar, pictureFile } = params
    // An empty string counts as a change and is sent. Only members left undefined are ignored, so
    // { title: "" } passes and { title: undefined } is refused below.
    const changes = defined({ title, avatar, pictureFile })
    demand(Object.keys(changes).length, 'Нечего править: ни имени, ни картинки')
    return { chat: params.chat, ...changes }
  },
  'chat.access'(params) {
    needChat(params)
    demand(['open', 'closed'].includes(params.invite), 'Неизвестный режим приглашений')
    return { chat: params.chat, invite: params.invite }
  },
  'chat.key.rotate': (params) => ({ ...ofChat(params), ...given({ reason: params.reason }) }),
  'chat.retention'(params) {
    needChat(params)
    const { chat, clear, forever, days } = params
    // The order of these branches decides which wish wins: `clear` goes before everything and is
    // sent without a horizon, then `forever`, then `days`.
    if (clear) return { chat, clear: true }
    // A horizon that is not a finite number is treated as not given. Zero is kept, since `defined`
    // drops only undefined.
    const horizonDays = Number.isFinite(params.horizonDays) ? params.horizonDays : undefined
    const horizon = defined({ horizonDays })
    if (forever) return { chat, forever: true, ...horizon }
    // Zero, negative or non-finite days fall through to the last branch, where a horizon alone is
    // enough. For example, days 0 with horizonDays 30 sends only the horizon, while days 0 alone
    // is refused.
    if (Number.isFinite(days) && Number(days) > 0) return { chat, days, ...horizon }
    demand(horizonDays !== undefined, 'Нужно forever, days, horizonDays или clear')
    return { chat, ...horizon }
  },
  'chat.leave': ofChat,
  'chat.return': ofChat,
  'chat.purge': ofChat,
  'timeline.materialize'(params) {
    needChat(params)
    const { chat, before, limit } = params
    demand(Number.isFinite(limit) && limit > 0, 'Нужно число строк больше нуля')
    return { chat, ...given({ before }), limit }
  },
  'history.fetch': ofChat,

  'chat.create'(params) {
    demand(!isBlank(params.name), 'Нет имени чата')
    const { name, type, encryptionMode, inviteMode, slug, targetDid, poolSlug, avatar } = params
    // Text options left empty are not sent. The two switches at the end go through `defined`,
    // because false is a choice there and must reach the node.
    return {
      title: name,
      ...given({
        kind: type,
        encryption: encryptionMode,
        invite: inviteMode,
        slug,
        target: targetDid,
        pool: poolSlug,
        avatar,
      }),
      ...defined({ readReceipts: params.readReceipts, reactions: params.reactions }),
    }
  },
  'chat.join'(params, supportsOption) {
    // The parameters come in two forms. This test also narrows the type, so the link and password
    // below belong to the other form.
    if (isJoinByAnnouncement(params)) {
      const { chat, from } = params
      needChat(params)
      demand(from?.chat && from.message, 'Не названо событие с объявлением')
      return { chat, from: { chat: from.chat, message: from.message } }
    }
    const { link, password } = params
    demand(!isBlank(link), 'Нет ссылки')
    // A password the node does not accept stops the command with its own code, instead of being
    // left out unnoticed.
    demand(
      !password || supportsOption('chat.join', 'password'),
      'Узел не принимает пароль приглашения',
      'unsupported',
    )
    return { invite: link, ...given({ password }) }
  },
  'invite.create'(params, supportsOption) {
    needChat(params)
    const { chat, password, expiresInHours, personalFor, personalName, confirmed } = params
    demand(
      !password || supportsOption('invite.create', 'password'),
      'Узел не выпускает приглашений по паролю',
      'unsupported',
    )
    // Null and undefined both mean that no expiry is asked for. Zero counts as asked for, so it
    // needs the node's support too.
    demand(
      (expiresInHours ?? null) === null || supportsOption('invite.create', 'expiresInHours'),
      'Узел не выпускает приглашений со сроком',
      'unsupported',
    )
    // A null expiry is turned into undefined so that `defined` drops it. `personalName` is sent
    // only along with `personalFor`, and `confirmed` only when true.
    return {
      chat,
      ...defined({ expiresInHours: expiresInHours ?? undefined }),
      ...given({
        password,
        personalFor,
        personalName: personalFor && personalName,
        confirmed: Boolean(confirmed),
      }),
    }
  },
  'invite.describe'({ link, password, asAvatarDid }) {
    demand(!isBlank(link), 'Нет ссылки')
    return { link, ...given({ password, asAvatarDid }) }
  },
  'member.grant': (params) => ({
    ...ofMember(params),
    ...given({ role: params.role, name: params.name }),
  }),
  'member.remove': ofMember,
  'keeper.invite'({ chat, keeper, confirmed }) {
    demand(chat, 'Не назван чат')
    demand(keeper, 'Не назван хранитель')
    return { chat, keeper, ...given({ confirmed: Boolean(confirmed) }) }
  },
  'buddy.request': nothing,
  'block.add': ofBlock,
  'block.remove': ofBlock,
  'knock.send'({ to, chat, name, text, confirmed, card }) {
    demand(to, 'Некому стучаться')
    return { to, ...given({ chat, name, text, confirmed: Boolean(confirmed), card }) }
  },
  'knock.accept': ofKnock,
  'knock.decline': ofKnock,

  'search.messages'({ query, chat, chats, sort, limit, offset, prefixLast, surface }) {
    demand(!isBlank(query), 'Пустой запрос')
    // An empty array is truthy and would get past `given`, so its length is tested first. `offset`
    // and `limit` use `defined` to keep a zero.
    return {
      query,
      ...given({ chat, chats: chats?.length && chats, sort, prefixLast, surface }),
      ...defined({ limit, offset }),
    }
  },
  'space.clear'({ all, chat, kind }) {
    // Counting what is left enforces a single scope: { all: false, chat: "a" } leaves one member
    // and passes, { all: true, chat: "a" } leaves two and is refused, as is an empty request.
    const scope = given({ all: all === true, chat, kind })
    const isOne = Object.keys(scope).length === 1
    demand(isOne, 'Область очистки называется одна: всё, чат или вид файла')
    return scope
  },
  'space.reclaim'({ bytes, includeOnlyHere }) {
    demand(bytes > 0, 'Не названо, сколько освободить')
    return { bytes, ...given({ includeOnlyHere: Boolean(includeOnlyHere) }) }
  },

  'file.send': fileSendParams,
  'file.message': ofFile,
  'file.info'(params) {
    const target = ofFile(params)
    demand(Array.isArray(params.info), 'Нет описи')
    return { ...target, info: params.info }
  },
  'file.delete': ofFile,
  'file.download': ofFile,
  'file.sendInPlace'(params) {
    needChat(params)
    const { chat, path, name, mime, link, media } = params
    demand(path, 'Нет пути к файлу')
    return { chat, path, ...given({ name, mime, link, media }) }
  },
  'file.hashAt'({ path }) {
    demand(path, 'Нет пути к файлу')
    return { path }
  },
  'media.describeAt'({ path, chat, file }) {
    demand(path || (chat && file), 'Нет ни пути к файлу, ни вложения')
    // The path wins if both are named.
    return path ? { path } : { chat, file }
  },
  'file.open': ofFile,
  'upload.begin'({ name, mime, size }) {
    demand(size > 0, 'Нет размера файла')
    return { name, mime, size }
  },

  'autodownload.set': ({ enabled, photos, videos, audio, files, maxAgeDays }) => ({
    enabled,
    photos: autoDownloadCategory(photos),
    videos: autoDownloadCategory(videos),
    audio: autoDownloadCategory(audio),
    files: autoDownloadCategory(files),
    maxAgeDays: maxAgeDays ?? 0,
  }),
  'device.front': ({ on }) => ({ on }),
  'guard.background'({ mode }) {
    const isKnown = ['temporary', 'permanent', 'off'].includes(mode)
    demand(isKnown, 'Нужен срок: temporary, permanent или off')
    // "off" goes to the node as an empty string, so this member must not pass through `given`,
    // which would remove it.
    return { mode: mode === 'off' ? '' : mode }
  },
  'folder.link'(params) {
    const { chat, path, sendSince } = params
    demand(chat, 'Не назван чат')
    demand(path, 'Не назван путь папки')
    return { chat, path, ...folderChoices(params), ...defined({ sendSince }) }
  },
  'folder.update': (params) => ({
    ...ofLink(params),
    ...defined({ enabled: params.enabled }),
    ...folderChoices(params),
  }),
  'folder.unlink': ofLink,
  'folder.run': ({ link }) => given({ link }),
  'queue.start': ({ source, from, mode }) => ({ source, from, mode }),
  'queue.next': ({ after, mode }) => ({ after, ...defined({ mode }) }),
  'queue.at': ({ current }) => ({ current }),
  'queue.mode': ({ mode }) => ({ mode }),
  'queue.stop': nothing,

  'collection.declare'(params) {
    needChat(params)
    const { chat, name, owner, title, description } = params
    demand(name, 'Нет имени коллекции')
    // Deleting a collection needs no description; declaring one does.
    demand(description || params.delete, 'Нет описания коллекции')
    return { chat, name, ...given({ owner, title, description, delete: Boolean(params.delete) }) }
  },
  'collection.write'(params) {
    needChat(params)
    const { chat, name, key, owner, pointer, state, now } = params
    demand(name, 'Нет имени коллекции')
    demand(key, 'Нет ключа записи')
    // A pointer requires a state, but a state may come without a pointer.
    demand(!pointer || state, 'Указатель без состояния')
    return { chat, name, key, ...given({ owner, pointer, state, now: Boolean(now) }) }
  },
  'pool.add'({ name, slug, serverUrl, key, icon, color }) {
    demand(slug, 'Нет слага пула')
    demand(key, 'Нет ключа пула')
    demand(serverUrl, 'Нет адреса реле')
    return { name, slug, serverUrl, key, ...given({ icon, color }) }
  },
  'pool.update'(params) {
    const { name, slug, serverUrl, key, icon, color } = params
    // Empty strings are kept and sent as new values; members left undefined are not mentioned to
    // the node.
    return { ...ofPool(params), ...defined({ name, slug, serverUrl, key, icon, color }) }
  },
  'pool.remove': ofPool,
  'pool.key': ofPool,

  'call.start': ofChat,
  // Without it, somebody who chose to listen would join with an open microphone.
  'call.accept': (params) => ({ ...ofChat(params), ...given({ recv: Boolean(params.recv) }) }),
  'call.decline': ofChat,
  'call.leave': ofChat,
  'call.mute'(params) {
    needChat(params)
    demand(isFlag(params.on), 'Нужно true или false')
    return { chat: params.chat, on: params.on }
  },

  'profile.create'({ name, lang }) {
    demand(!isBlank(name), 'Нет имени')
    return { name: name.trim(), ...given({ lang }) }
  },
  'profile.image'({ image }) {
    demand(typeof image === 'string', 'Нет картинки')
    return { image }
  },
  'profile.lang'({ lang }) {
    demand(!isBlank(lang), 'Нет языка')
    return { lang: lang.trim() }
  },
  'profile.name'({ name }) {
    demand(!isBlank(name), 'Нет имени')
    return { name: name.trim() }
  },
  'profile.key.rotate': nothing,
  'sync.set'({ on }) {
    demand(isFlag(on), 'Нужно true или false')
    return { on }
  },
  'account.export'({ password, avatar }) {
    // The separate code lets the caller tell a missing password from other bad parameters.
    demand(password, 'Нет пароля файла', 'password-required')
    return { password, ...given({ avatar }) }
  },
  'account.import'({ file, password }) {
    demand(!isBlank(file), 'Нет файла учётки')
    demand(password, 'Нет пароля')
    return { file, password }
  },
  'log.note'({ line }) {
    demand(!isBlank(line), 'Пустая строка журнала')
    return { line }
  },
  'log.measure': ({ since }) => defined({ since }),
  'log.send': (params) => ({ ...ofChat(params), ...defined({ since: params.since }) }),
}

/** Behind a node, only chats can be blocked. */
function ofBlock(params: CommandParams['block.add']): NodeParams {
  // The table refers to this function while the module loads, which works because function
  // declarations are hoisted. As a `const` down here it would throw.
  needChat(params)
  return { chat: params.chat }
}

/**
 * Gives a full set of members even for a missing category, which comes out as disabled with a
 * `maxSize` of 0. The switches count as on only when exactly true.
 */
function autoDownloadCategory(
  category: Partial<CommandParams['autodownload.set']['photos']> | undefined,
): NodeParams {
  const { enabled, maxSize = 0, onWifi, onCellular } = category ?? {}
  return {
    enabled: enabled === true,
    maxSize,
    onWifi: onWifi === true,
    onCellular: onCellular === true,
  }
}

/**
 * Shared by linking and updating a folder. False and empty choices are kept, and those left
 * undefined are not sent.
 */
const folderChoices = ({
  label,
  direction,
  serveMode,
  rulesToChat,
  rulesToFolder,
}: Pick<
  CommandParams['folder.link'],
  'label' | 'direction' | 'serveMode' | 'rulesToChat' | 'rulesToFolder'
>): NodeParams => defined({ label, direction, serveMode, rulesToChat, rulesToFolder })
