import type { Ref } from 'vue'

export interface Track {
  /** Moves the slides sideways by this many pixels. */
  move(offset: number): void
  /** Lets the slides glide back into place. */
  settle(): void
}

/** Moves the row of slides. It writes to the element itself, so that a move draws nothing again. */
export function useTrack(element: Readonly<Ref<HTMLElement | null>>): Track {
  function set(offset: number, transition: string): void {
    if (!element.value) return
    const transform = offset ? `translateX(${offset}px)` : ''
    Object.assign(element.value.style, { transition, transform })
  }
  return {
    move: (offset) => set(offset, 'none'),
    settle() {
      // Reading the layout once makes the browser animate from the last position.
      element.value?.getBoundingClientRect()
      set(0, '')
    },
  }
}
