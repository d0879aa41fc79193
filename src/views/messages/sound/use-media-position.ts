import { computed, type ComputedRef, onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import { logError } from '@/base/errors'
import { db } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'
import type { MediaPositionRow } from '@/storage/schema'

interface SharedPosition {
  row: ShallowRef<MediaPositionRow | undefined>
  users: number
  stop: () => void
}

/** One query serves all components that show the same file. */
const positions = new Map<string, SharedPosition>()

/** Follows where the user stopped in a file, on this device or another one. */
export function useMediaPosition(
  fileId: () => string | undefined,
): ComputedRef<MediaPositionRow | undefined> {
  const held = shallowRef<SharedPosition>()
  let release = (): void => {}
  watch(
    fileId,
    (id) => {
      release()
      held.value = id ? acquire(id) : undefined
      release = () => id && releasePosition(id)
    },
    { immediate: true },
  )
  onScopeDispose(() => release())
  return computed(() => held.value?.row.value)
}

/** Returns the part of a file that has been played, from 0 to 1. `duration` is its declared length. */
export function usePlayedFraction(
  fileId: () => string,
  duration: () => number | undefined,
): ComputedRef<number> {
  const stored = useMediaPosition(fileId)
  return computed(() => {
    const { position = 0, duration: length = 0 } = stored.value ?? {}
    const total = length || duration()
    return total ? Math.min(1, position / total) : 0
  })
}

function acquire(fileId: string): SharedPosition {
  let position = positions.get(fileId)
  if (!position) {
    const row = shallowRef<MediaPositionRow>()
    const query = liveQuery(() => db.mediaPositions.get(fileId)).subscribe({
      next: (stored) => (row.value = stored),
      error: logError('[useMediaPosition] liveQuery error:'),
    })
    position = { row, users: 0, stop: () => query.unsubscribe() }
    positions.set(fileId, position)
  }
  position.users++
  return position
}

function releasePosition(fileId: string): void {
  const position = positions.get(fileId)
  if (!position || --position.users > 0) return
  positions.delete(fileId)
  position.stop()
}
