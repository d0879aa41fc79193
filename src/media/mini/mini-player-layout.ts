export const MINI_PLAYER_BUTTONS = ['volume', 'prev', 'play', 'next', 'mode', 'reveal'] as const
export type MiniPlayerButton = (typeof MINI_PLAYER_BUTTONS)[number]

export interface MiniPlayerLayout {
  rows: 1 | 2
  cover: boolean
  buttons: readonly MiniPlayerButton[]
  /** Whether the buttons are drawn in the small size. */
  small: boolean
}

const SIDES_PX = 80
const TITLES_MIN_PX = 120
const COVER_PX = 56
const GAP_PX = 2
const WIDTHS = { normal: { play: 36, other: 32 }, small: { play: 32, other: 28 } }

/** The order in which buttons leave a player that is too narrow for them. */
const DROP_ORDER: readonly MiniPlayerButton[] = ['reveal', 'mode', 'volume', 'next', 'prev', 'play']

/** Decides what fits into a mini player of the given width in pixels. */
export function miniPlayerLayout({
  width,
  hasReveal,
}: {
  width: number
  /** Whether the current track has a message to show. */
  hasReveal: boolean
}): MiniPlayerLayout {
  const room = Math.max(0, width - SIDES_PX)
  const all = MINI_PLAYER_BUTTONS.filter((button) => hasReveal || button !== 'reveal')
  const [normal, small] = [widthOf(all, 'normal'), widthOf(all, 'small')]

  if (room >= TITLES_MIN_PX + COVER_PX + normal)
    return { rows: 1, cover: true, buttons: all, small: false }
  if (room >= Math.max(TITLES_MIN_PX, normal) + COVER_PX)
    return { rows: 2, cover: true, buttons: all, small: false }
  const cover = room >= Math.max(TITLES_MIN_PX, small) + COVER_PX
  return { rows: 2, cover, buttons: cover ? all : fitting(all, room), small: true }
}

function fitting(all: readonly MiniPlayerButton[], room: number): readonly MiniPlayerButton[] {
  let buttons = all
  for (const dropped of DROP_ORDER) {
    if (buttons.length === 1 || room >= Math.max(TITLES_MIN_PX, widthOf(buttons, 'small'))) break
    buttons = buttons.filter((button) => button !== dropped)
  }
  return buttons
}

const widthOf = (buttons: readonly MiniPlayerButton[], size: keyof typeof WIDTHS): number =>
  buttons.reduce((sum, it) => sum + GAP_PX + WIDTHS[size][it === 'play' ? it : 'other'], 0)
