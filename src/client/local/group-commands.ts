/*
 * Holds the commands whose work is a call or two on a single service of the client's record, such
 * as the profile, the storage accounting or the knocks. An entry built with `served` names that
 * service, gives the text for a window without it, and supplies a spec. In the spec, `refuse`
 * looks at the raw parameters and yields a message, a full refusal or false, while `run` calls the
 * service and wraps what comes back in the shape of the command's answer. The journal commands are
 * merged in at the end, so the table is one flat record keyed by command name.
 */
import { isLanguageTag } from '@/protocol/codes'
import type { ChatDatabase } from '@/storage/database'
import { SEARCH_DEADLINE_MS } from '../contract/tables'
import type { CommandName } from '../contract/types'
import { refusal, RefusedWork } from './deadline'
import { JOURNAL_COMMANDS } from './journal'
import { checkProfileImage } from './picture'
import { isBlank, isMissing, noFile, refused, type Runners, served } from './work'

const NO_PROFILE = 'В этом окне личности нет: '
const NO_SPACE = 'В этом окне учёта места нет: '
const NO_KNOCKS = 'В этом окне ящика нет: стучаться и отвечать нечем'

const noKnock = ({ id }: { id?: unknown }) => isMissing(id) && 'Нет стука'

/** The commands that need one group of the record alone. */
export const GROUP_COMMANDS = {
  'profile.image': served('profile', `${NO_PROFILE}картинку ставить некому`, {
    refuse({ image }) {
      if (typeof image !== 'string') return 'Нет картинки'
      // An empty string is a valid request, since it removes the picture, so it must skip the
      // image check.
      if (!image) return false
      const check = checkProfileImage(image)
      // Returned as a full refusal because the code is "bad-image"; a plain string could not carry
      // a code of its own.
      return !check.valid && refusal('bad-image', check.error)
    },
    run: async (profile, { image }) => ({ self: await profile.setImage(image) }),
  }),
  'profile.lang': served('profile', `${NO_PROFILE}язык менять некому`, {
    refuse: ({ lang }) => isBlank(lang) && 'Нет языка',
    run: async (profile, { lang }) => ({ self: await profile.setLang(lang.trim()) }),
  }),
  'profile.name': served('profile', `${NO_PROFILE}имя менять некому`, {
    refuse: ({ name }) => isBlank(name) && 'Нет имени',
    run: async (profile, { name }) => ({ self: await profile.setName(name.trim()) }),
  }),
  'profile.create': served('profile', 'В этом окне личность не заводится: источника нет', {
    // The language is optional: undefined becomes '' and skips the tag check. The last test lets
    // creation proceed only if `self()` is exactly null, so an existing identity is never created
    // over.
    refuse: ({ name, lang = '' }, { profile }) =>
      (lang !== '' && !isLanguageTag(lang) && 'Язык: нужен тег BCP 47') ||
      (isBlank(name) && 'Нет имени') ||
      (profile?.self() !== null && 'Личность уже заведена'),
    run: async (profile, { name, lang }) => ({
      self: await profile.create(name.trim(), lang || undefined),
    }),
  }),

  'space.reclaim': served('space', `${NO_SPACE}освобождать нечем`, {
    // Written as a negated comparison so that NaN is refused too: 'abc' gives NaN, and NaN > 0 is
    // false, just as for 0 and -5.
    refuse: ({ bytes }) => !(Number(bytes) > 0) && 'Не названо, сколько освободить',
    run: (space, { bytes, includeOnlyHere }) => space.reclaim(bytes, includeOnlyHere === true),
  }),
  'space.clear': served('space', `${NO_SPACE}очищать нечем`, {
    // Counts the scopes that are named and demands exactly one. With all: true and chat: 'c' the
    // count is 2, with no parameters it is 0, and both are refused.
    refuse: ({ all, chat, kind }) =>
      [all === true, !isMissing(chat), !isMissing(kind)].filter(Boolean).length !== 1 &&
      'Область очистки называется одна: всё, чат или вид файла',
    run: async (space, scope) => ({ freedBytes: await space.clear(scope) }),
  }),

  'search.messages': served('search', 'В этом окне поиска нет: индекс не поднят', {
    refuse: ({ query }) => isBlank(query) && 'Пустой запрос',
    run: (search, params) => search.search(params),
    deadlineMs: SEARCH_DEADLINE_MS,
  }),
  'file.message': (deps, params) => {
    // `findFileMessage` is a const declared further down, so it may be read only when the command
    // runs, not while this table is being built.
    const objection = noFile(params)
    return objection ? refused(objection) : findFileMessage(deps, params)
  },

  'keeper.invite': () =>
    refusal('unsupported', 'Хранителя приглашает узел: окно зовёт свою дорогу'),
  'buddy.request': served('buddy', 'В этом окне просить хранителя нечем', {
    run: async (buddy) => ({ chat: await buddy.request() }),
  }),
  'knock.send': served('knocks', NO_KNOCKS, {
    refuse: ({ to }) => isMissing(to) && 'Некому стучаться',
    run: async (knocks, params) => ({ chat: await knocks.send(params) }),
  }),
  'knock.accept': served('knocks', NO_KNOCKS, {
    refuse: noKnock,
    run: async (knocks, { id }) => ({ chat: await knocks.accept(id) }),
  }),
  'knock.decline': served('knocks', NO_KNOCKS, {
    refuse: noKnock,
    run: (knocks, { id }) => knocks.decline(id),
  }),

  ...JOURNAL_COMMANDS,
} satisfies Partial<Runners<CommandName>>

const findFileMessage = served<'timeline', 'file.message'>('timeline', 'Ленты в этом окне нет', {
  async run({ db }, { chat, file }) {
    const messageId = await messageOfFile(db, chat, file)
    if (messageId) return { messageId }
    // `run` can return only the command's value, so a refusal with its own code has to be thrown.
    throw new RefusedWork('not-found', 'Ни одно сообщение не ссылается на вложение')
  },
})

/** The first message of the chat that shows the file. */
async function messageOfFile(
  db: ChatDatabase,
  chatId: string,
  fileId: string,
): Promise<string | undefined> {
  // The query matches the file in whatever chat refers to it; the chat and the deletion mark are
  // filtered afterwards.
  const rows = await db.messagesView.where('fileRefs').equals(fileId).toArray()
  const shown = rows.filter((row) => row.chatId === chatId && !row.isDeleted)
  // A row without `pos` is ordered by its `ts`. If no row is left, the index access gives
  // undefined, which the caller turns into "not-found".
  return shown.sort((a, b) => (a.pos ?? a.ts) - (b.pos ?? b.ts))[0]?.id
}
