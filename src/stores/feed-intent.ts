/**
 * A row's position: the distance in whole pixels from the top of the timeline to the top of the
 * row.
 */
export interface RowPosition {
  messageId: string
  offset: number
}

/** Where the timeline should scroll once a requested window is shown. */
export type FeedIntent =
  | { kind: 'none' }
  /** Scroll to the newest row. */
  | { kind: 'bottom' }
  /** Scroll to this row. */
  | ({ kind: 'at' } & RowPosition)
  /** Keep this row at its current position. */
  | ({ kind: 'keep' } & RowPosition)

export type FeedOutcome =
  | { kind: 'done' }
  /** The delivered value belongs to an older window. */
  | { kind: 'stale'; win: number }
  | { kind: 'timeout' }
  /** A newer window was requested. */
  | { kind: 'superseded'; win: number }
  | { kind: 'missed'; reason: 'not-in-window' | 'not-rendered' | 'not-in-frame' }

/** Logs the outcome of a window request's scroll intent. */
export function logFeedIntent(win: number, intent: FeedIntent, outcome: FeedOutcome): void {
  console.info(
    `[Лента] намерение win=${win}: ${intentText(intent)}; исход: ${outcomeText(outcome)}`,
  )
}

function intentText(intent: FeedIntent): string {
  switch (intent.kind) {
    case 'bottom':
      return 'к низу'
    case 'at':
      return `к строке ${intent.messageId} смещение ${Math.round(intent.offset)}`
    case 'keep':
      return `держать ${intent.messageId} смещение ${Math.round(intent.offset)}`
    default:
      return 'не трогать'
  }
}

const MISSES = {
  'not-in-window': 'цели нет в окне',
  'not-rendered': 'строка не отрисована',
  'not-in-frame': 'строка не в кадре',
}

function outcomeText(outcome: FeedOutcome): string {
  switch (outcome.kind) {
    case 'done':
      return 'исполнено'
    case 'stale':
      return `снимок устарел (win=${outcome.win})`
    case 'timeout':
      return 'срок'
    case 'superseded':
      return `сменена (win=${outcome.win})`
    default:
      return `мимо (${MISSES[outcome.reason]})`
  }
}
