/*
 * Serves the three journal commands: noting a line, measuring a stretch and sending it to a chat.
 * Noting and measuring go through `served`, whereas sending has its own runner because it needs
 * two dependencies, the journal and the command backends.
 */
import { pageLogFileName } from '@/storage/journal/journal'
import { DEFAULT_COMMAND_DEADLINE_MS } from '../contract/tables'
import { refusal, withDeadline } from './deadline'
import { isBlank, noChat, refused, type Runner, type Runners, served } from './work'

const NO_JOURNAL = 'В этом окне журнала нет: отправлять нечего'

/**
 * Falls back to 0 for whatever does not convert to a number, so the code below only has to ask
 * whether `since > 0`.
 */
const timeIn = (since: unknown): number => Number(since) || 0

/** The log is read first, however long that takes; then it is sent like any file. */
const sendJournal: Runner<'log.send'> = async (deps, params) => {
  // The record's own deadline wins over the default, and it is used only for the `withDeadline`
  // call below.
  const { journal, commands, deadlineMs = DEFAULT_COMMAND_DEADLINE_MS } = deps
  if (!journal) return refusal('unsupported', NO_JOURNAL)
  const objection = noChat(params)
  if (objection) return refused(objection)
  if (!commands) return refusal('internal', 'Команды без приёмника')

  const since = timeIn(params.since)
  const { text, bytes, lines, first } = await journal.slice(since)
  // An empty stretch is refused here, so no empty file reaches the chat.
  if (!lines) return refusal('not-found', 'Журнала за этот промежуток нет')
  const name = pageLogFileName(since > 0 ? since : first, Date.now())
  const mime = 'text/plain; charset=utf-8'
  const blob = new Blob([text], { type: mime })
  const attachment = { name, mime, size: blob.size, bytes: { kind: 'blob', blob } } as const
  return withDeadline(async () => {
    const [file = ''] = await commands.sendFiles({ chat: params.chat, attachments: [attachment] })
    return { file, bytes, lines, name }
  }, deadlineMs)
}

/** The page's own log: a person sends it when something went wrong. */
export const JOURNAL_COMMANDS: Runners<'log.note' | 'log.measure' | 'log.send'> = {
  'log.note': served('journal', NO_JOURNAL, {
    refuse: ({ line }) => isBlank(line) && 'Пустая строка',
    run: async (journal, { line }) => journal.note(line),
  }),
  'log.measure': served('journal', NO_JOURNAL, {
    async run(journal, params) {
      const since = timeIn(params.since)
      const { bytes, lines, first } = await journal.slice(since)
      // Reports the start really used: 1500 if the caller asked for 1500, or the slice's `first`
      // if no start was given.
      return { bytes, lines, limit: journal.limit, since: since > 0 ? since : first }
    },
  }),
  'log.send': sendJournal,
}
