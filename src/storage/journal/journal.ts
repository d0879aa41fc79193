import { journalMessage } from './journal-message'
import { LineQueue } from './line-queue'
import { readPageJournalSlice, writeJournalLines } from './ring'
import type { JournalSlice } from './ring'

const JOURNAL_LIMIT_BYTES = 2 * 1024 * 1024
const CONSOLE_LEVELS = ['debug', 'log', 'info', 'warn', 'error'] as const

type ConsoleLevel = (typeof CONSOLE_LEVELS)[number]
type ConsoleMethod = (...values: unknown[]) => void

export interface PageJournalOptions {
  console: Record<ConsoleLevel, ConsoleMethod>
  window: EventTarget & Partial<Pick<Window, 'performance' | 'navigator'>>
  /** `wasDiscarded` is true if the browser had discarded the page to save memory. */
  document: EventTarget & { visibilityState?: string; wasDiscarded?: boolean }
  version?: string
  /** Returns a number that distinguishes this page load from earlier ones and from other tabs. */
  loadNumber: () => number
  now?: () => number
  setTimer?: (run: () => void, ms: number) => unknown
  clearTimer?: (timer: unknown) => void
}

let installed: PageJournal | null = null

export const currentPageJournal = (): PageJournal | null => installed

/** Starts recording the page's log. Later calls return the same journal. */
export function installPageJournal(options: PageJournalOptions): PageJournal {
  installed ??= new PageJournal(options)
  return installed
}

/**
 * Records console output and page lifecycle events, so that the user can send them with a bug
 * report.
 */
export class PageJournal {
  readonly limit = JOURNAL_LIMIT_BYTES
  readonly startedAt: number

  private readonly methods: Record<ConsoleLevel, ConsoleMethod>
  private readonly lines: LineQueue
  private readonly load: number
  private readonly now: () => number
  private readonly leaving = new AbortController()
  private recording = false

  constructor(private readonly options: PageJournalOptions) {
    const { console, loadNumber, now = Date.now } = options
    const { debug, log, info, warn, error } = console
    this.methods = { debug, log, info, warn, error }
    this.now = now
    this.load = loadNumber()
    this.lines = new LineQueue({
      write: (lines) => writeJournalLines(lines, this.limit),
      onFailure: (reason) =>
        warn.call(console, '[Журнал страницы] запись в кольцо не прошла:', reason),
      setTimer: options.setTimer ?? ((run, ms) => setTimeout(run, ms)),
      clearTimer: options.clearTimer ?? ((timer) => clearTimeout(timer as number | undefined)),
    })

    for (const level of CONSOLE_LEVELS) {
      console[level] = (...values) => {
        this.methods[level].apply(console, values)
        this.record(level, values)
      }
    }
    this.followPage()
    this.startedAt = now()
    const version = options.version || 'неизвестна'
    this.record('info', [
      `[Страница] загрузка №${this.load}: ${navigationOf(options)}, версия ${version}`,
    ])
  }

  note(text: string): void {
    this.record('note', [text])
  }

  flush(): Promise<void> {
    return this.lines.flush()
  }

  /** Stops or resumes writing to the database. Meanwhile, lines are kept in memory. */
  setPaused(isPaused: boolean): Promise<void> {
    return this.lines.setPaused(isPaused)
  }

  /** Returns everything recorded since the given time, including lines that were still queued. */
  async slice(since: number): Promise<JournalSlice> {
    await this.flush()
    return readPageJournalSlice(since)
  }

  /** Restores the original console methods and removes the event listeners. */
  uninstall(): void {
    Object.assign(this.options.console, this.methods)
    this.leaving.abort()
    this.lines.stop()
    if (installed === this) installed = null
  }

  private record(level: ConsoleLevel | 'note', values: readonly unknown[]): void {
    // Guard against recursion: a getter on a logged value may itself log.
    if (this.recording) return
    this.recording = true
    try {
      const ts = this.now()
      const time = new Date(ts).toISOString()
      const text = `${time} #${this.load} ${level} ${journalMessage(values)}`
      this.lines.add({ ts, text, bytes: new TextEncoder().encode(text).length + 1 })
    } catch {
      // A failure to record must never break the code that logged.
    } finally {
      this.recording = false
    }
  }

  private followPage(): void {
    const { window, document } = this.options
    const on = <TypedEvent extends Event>(
      target: EventTarget,
      type: string,
      listener: (event: TypedEvent) => void,
    ) => target.addEventListener(type, listener as EventListener, { signal: this.leaving.signal })
    const info = (text: string) => this.record('info', [`[Страница] ${text}`])

    on<ErrorEvent>(window, 'error', ({ error, message, filename, lineno }) =>
      this.record('error', [
        '[Страница] ошибка без обработчика:',
        error ?? message,
        `${filename ?? ''}:${lineno ?? 0}`,
      ]),
    )
    on<PromiseRejectionEvent>(window, 'unhandledrejection', ({ reason }) =>
      this.record('error', ['[Страница] отказ обещания без обработчика:', reason]),
    )
    on<PageTransitionEvent>(window, 'pagehide', ({ persisted }) => {
      info(`уход: persisted=${persisted}`)
      void this.flush()
    })
    on<PageTransitionEvent>(window, 'pageshow', ({ persisted }) => {
      if (persisted) info('возврат из кэша вкладок')
    })
    on(document, 'visibilitychange', () => {
      info(`видимость: ${document.visibilityState ?? 'unknown'}`)
      if (document.visibilityState === 'hidden') void this.flush()
    })
    on(document, 'freeze', () => {
      info('заморожена')
      void this.flush()
    })
    on(document, 'resume', () => info('разморожена'))
  }
}

function navigationOf({ window, document }: PageJournalOptions): string {
  const [entry] = window.performance?.getEntriesByType('navigation') ?? []
  const parts = [
    `переход ${(entry as PerformanceNavigationTiming | undefined)?.type ?? 'неизвестен'}`,
  ]
  if (document.wasDiscarded !== undefined) parts.push(`выброшена системой ${document.wasDiscarded}`)
  if (window.navigator?.userAgent) parts.push(window.navigator.userAgent)
  return parts.join(', ')
}

/** Returns the file name for a log that covers the given time range, in local time. */
export function pageLogFileName(from: number, to: number): string {
  const start = new Date(from)
  const day = [start.getFullYear(), start.getMonth() + 1, start.getDate()].map(twoDigits).join('')
  return `kiv-page-${day}-${clock(start)}-${clock(new Date(to))}.log`
}

const clock = (time: Date): string => twoDigits(time.getHours()) + twoDigits(time.getMinutes())
const twoDigits = (value: number): string => String(value).padStart(2, '0')
