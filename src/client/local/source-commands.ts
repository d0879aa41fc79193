/*
 * Maps command names to runners that check the parameters, call one source of the window and wrap
 * its result in the shape of the answer. A refuse callback returns false to let the command
 * through, or else a text or a ready refusal. Failures inside a run become refusal codes through a
 * codeOf mapper or a thrown CommandError. The file lookup is the exception in form: it checks its
 * parameters in a plain function, then hands over to a runner defined below the table.
 */
import { isLanguageTag } from '@/protocol/codes'
import type { ChatDatabase } from '@/storage/database'
import { isAttachedTo } from '@/storage/messages/is-attached-to'
import type { CommandName } from '../contract/types'
import { CommandError, refusal, refusedWith } from './refusals'
import { JOURNAL_COMMANDS } from './journal-commands'
import { checkProfileImage } from './profile-picture'
import {
  isBlank,
  isMissing,
  checkFileParams,
  toRefusal,
  type CommandRunners,
  defineCommand,
} from './define-command'

const NO_PROFILE = 'В этом окне личности нет: '
const NO_SPACE = 'В этом окне учёта места нет: '
const NO_KNOCKS = 'В этом окне ящика нет: стучаться и отвечать нечем'

const checkKnockParam = ({ id }: { id?: unknown }) => isMissing(id) && 'Нет стука'

const RELAY_CODES = ['knock_disabled', 'knock_rate_limited', 'knock_underpaid'] as const
/**
 * An error that carries one of these codes keeps it, for example knock_rate_limited. Other errors
 * make the mapper return undefined, and refusalFromError then tries the key codes before it
 * settles on internal.
 */
const refusalCodeOfKnock = refusedWith('not-found', 'pool-slug-taken', ...RELAY_CODES)

/** Commands that each depend on a single source and work without `deps.commands`. */
export const SOURCE_COMMANDS = {
  'profile.image': defineCommand('profile', `${NO_PROFILE}картинку ставить некому`, {
    refuse({ image }) {
      if (typeof image !== 'string') return 'Нет картинки'
      // An empty string skips the check, which would refuse it as an empty picture, and reaches
      // setImage as it is.
      if (!image) return false
      const check = checkProfileImage(image)
      return !check.valid && refusal('bad-image', check.error)
    },
    run: async (profile, { image }) => ({ self: await profile.setImage(image) }),
  }),
  'profile.lang': defineCommand('profile', `${NO_PROFILE}язык менять некому`, {
    refuse: ({ lang }) => isBlank(lang) && 'Нет языка',
    run: async (profile, { lang }) => ({ self: await profile.setLang(lang.trim()) }),
  }),
  'profile.name': defineCommand('profile', `${NO_PROFILE}имя менять некому`, {
    refuse: ({ name }) => isBlank(name) && 'Нет имени',
    run: async (profile, { name }) => ({ self: await profile.setName(name.trim()) }),
  }),
  'profile.create': defineCommand('profile', 'В этом окне личность не заводится: источника нет', {
    // The order decides which objection is reported: a bad language tag, then a blank name, then
    // an existing identity. A missing or empty language is no objection, and run passes it on as
    // undefined.
    refuse: ({ name, lang = '' }, { profile }) =>
      (lang !== '' && !isLanguageTag(lang) && 'Язык: нужен тег BCP 47') ||
      (isBlank(name) && 'Нет имени') ||
      (profile?.self() !== null && 'Личность уже заведена'),
    run: async (profile, { name, lang }) => ({
      self: await profile.create(name.trim(), lang || undefined),
    }),
  }),

  'space.reclaim': defineCommand('space', `${NO_SPACE}освобождать нечем`, {
    // Written as a negated comparison so that NaN is refused too: a missing or non-numeric value
    // fails "> 0" just as 0 and -5 do.
    refuse: ({ bytes }) => !(Number(bytes) > 0) && 'Не названо, сколько освободить',
    run: (space, { bytes, includeOnlyHere }) => space.reclaim(bytes, includeOnlyHere === true),
  }),
  'space.clear': defineCommand('space', `${NO_SPACE}очищать нечем`, {
    // Exactly one scope must be named. An empty object counts 0 and all together with a chat
    // counts 2, so both are refused; all: false counts as not named.
    refuse: ({ all, chat, kind }) =>
      [all === true, !isMissing(chat), !isMissing(kind)].filter(Boolean).length !== 1 &&
      'Область очистки называется одна: всё, чат или вид файла',
    run: async (space, scope) => ({ freedBytes: await space.clear(scope) }),
  }),

  'search.messages': defineCommand('search', 'В этом окне поиска нет: индекс не поднят', {
    refuse: ({ query }) => isBlank(query) && 'Пустой запрос',
    run: (search, params) => search.search(params),
  }),
  'file.message': (deps, params) => {
    const objection = checkFileParams(params)
    return objection ? toRefusal(objection) : findFileMessage(deps, params)
  },

  'keeper.invite': () =>
    refusal('unsupported', 'Хранителя приглашает узел: окно зовёт свою дорогу'),
  'buddy.request': defineCommand('buddy', 'В этом окне просить хранителя нечем', {
    run: async (buddy) => ({ chat: await buddy.request() }),
    codeOf: refusedWith('lobby-unavailable', 'lobby-silent', ...RELAY_CODES),
  }),
  'knock.send': defineCommand('knocks', NO_KNOCKS, {
    refuse: ({ to }) => isMissing(to) && 'Некому стучаться',
    run: async (knocks, params) => ({ chat: await knocks.send(params) }),
    codeOf: refusalCodeOfKnock,
  }),
  'knock.accept': defineCommand('knocks', NO_KNOCKS, {
    refuse: checkKnockParam,
    run: async (knocks, { id }) => ({ chat: await knocks.accept(id) }),
    codeOf: refusalCodeOfKnock,
  }),
  'knock.decline': defineCommand('knocks', NO_KNOCKS, {
    refuse: checkKnockParam,
    run: (knocks, { id }) => knocks.decline(id),
  }),

  ...JOURNAL_COMMANDS,
} satisfies Partial<CommandRunners<CommandName>>

const findFileMessage = defineCommand<'timeline', 'file.message'>(
  'timeline',
  'Ленты в этом окне нет',
  {
    // A CommandError keeps its not-found code in refusalFromError, where an error without a code
    // would end up as internal.
    async run({ db }, { chat, file }) {
      const messageId = await messageOfFile(db, chat, file)
      if (messageId) return { messageId }
      throw new CommandError('not-found', 'Ни одно сообщение не ссылается на вложение')
    },
  },
)

/**
 * Returns the id of the earliest undeleted message in the chat that carries the file. Other members'
 * messages can name the file too.
 */
async function messageOfFile(
  db: ChatDatabase,
  chatId: string,
  fileId: string,
): Promise<string | undefined> {
  const [rows, file] = await Promise.all([
    db.messagesView.where('fileRefs').equals(fileId).toArray(),
    db.fileMetadata.get(fileId),
  ])
  // The index lookup spans all chats, hence the test of chatId. Without metadata for the file
  // there is nothing to compare with, so a reference alone is enough.
  const shown = rows.filter(
    (row) => row.chatId === chatId && !row.isDeleted && (!file || isAttachedTo(row, file)),
  )
  // A row without pos is placed by its ts. With no rows left the result is undefined, which the
  // caller turns into not-found.
  return shown.sort((a, b) => (a.pos ?? a.ts) - (b.pos ?? b.ts))[0]?.id
}
