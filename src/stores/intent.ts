/** Where a row stands: whole pixels from the top edge of the timeline to that of the row. */
export interface RowPosition {
  messageId: string
  offset: number
}

/** What a new window of the timeline means for the place of the view. */
export type FeedIntent =
  | { kind: 'none' }
  /** To the newest row. */
  | { kind: 'bottom' }
  /** To this row. */
  | ({ kind: 'at' } & RowPosition)
  /** This row stays where it is. */
  | ({ kind: 'keep' } & RowPosition)

export type FeedOutcome =
  | { kind: 'done' }
  /** The answer belongs to an older window. */
  | { kind: 'stale'; win: number }
  | { kind: 'timeout' }
  /** A newer window was asked for. */
  | { kind: 'superseded'; win: number }
  | { kind: 'missed'; reason: 'not-in-window' | 'not-rendered' | 'not-in-frame' }

/** Tells what came of the wish that a window was asked for with. */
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
