/*
 * Lets a window append a line to its journal, measure a stretch of it, or send that stretch to a
 * chat as a text file. Measuring and sending both read through `journal.slice`, starting at the
 * same normalised `since`, so a measurement describes what a send with that start would pick up at
 * that moment.
 */
import { pageLogFileName } from '@/storage/journal/journal'
import { DEFAULT_COMMAND_DEADLINE_MS } from '../contract/tables'
import { refusal, withDeadline } from './refusals'
import {
  isBlank,
  checkChatParam,
  toRefusal,
  type CommandRunner,
  type CommandRunners,
  defineCommand,
} from './define-command'

const NO_JOURNAL = 'В этом окне журнала нет: отправлять нечего'

/**
 * An omitted `since` becomes NaN and then 0, which stands for "no start given"; '1500' becomes
 * 1500.
 */
const toTimestamp = (since: unknown): number => Number(since) || 0

/**
 * Sends the journal as a file. The deadline applies only to sending, not to reading the journal.
 */
const sendJournal: CommandRunner<'log.send'> = async (deps, params) => {
  const { journal, commands, deadlineMs = DEFAULT_COMMAND_DEADLINE_MS } = deps
  if (!journal) return refusal('unsupported', NO_JOURNAL)
  const objection = checkChatParam(params)
  if (objection) return toRefusal(objection)
  if (!commands) return refusal('internal', 'Команды без приёмника')
  const { sendFiles } = commands
  // Checked before the journal is read, so a window that cannot send files does no reading in
  // vain.
  if (!sendFiles) return refusal('unsupported', 'Это окно такого не умеет')

  const since = toTimestamp(params.since)
  const { text, bytes, lines, first } = await journal.slice(since)
  if (!lines) return refusal('not-found', 'Журнала за этот промежуток нет')
  // Without a given start, the name uses `first` from the slice instead of 0.
  const name = pageLogFileName(since > 0 ? since : first, Date.now())
  const mime = 'text/plain; charset=utf-8'
  const blob = new Blob([text], { type: mime })
  const attachment = { name, mime, size: blob.size, bytes: { kind: 'blob', blob } } as const
  return withDeadline(async () => {
    // If no file id comes back, the answer carries an empty string.
    const [file = ''] = await sendFiles({ chat: params.chat, attachments: [attachment] })
    return { file, bytes, lines, name }
  }, deadlineMs)
}

/**
 * Commands for the page journal, a diagnostic log that users can send when something goes wrong.
 */
export const JOURNAL_COMMANDS: CommandRunners<'log.note' | 'log.measure' | 'log.send'> = {
  'log.note': defineCommand('journal', NO_JOURNAL, {
    refuse: ({ line }) => isBlank(line) && 'Пустая строка',
    run: async (journal, { line }) => journal.note(line),
  }),
  'log.measure': defineCommand('journal', NO_JOURNAL, {
    async run(journal, params) {
      const since = toTimestamp(params.since)
      const { bytes, lines, first } = await journal.slice(since)
      return { bytes, lines, limit: journal.limit, since: since > 0 ? since : first }
    },
  }),
  'log.send': sendJournal,
}
