import { onScopeDispose, type ShallowRef, shallowRef } from 'vue'

/** The device may sleep past midnight, or its clock or time zone may be changed. */
const LONGEST_WAIT_MS = 60_000

/** Returns the present date. It stays the same object until midnight, so that nothing renders again earlier. */
export function useToday(): Readonly<ShallowRef<Date>> {
  const today = shallowRef(new Date())
  let day = today.value.toDateString()
  let timer: ReturnType<typeof setTimeout>
  function follow(): void {
    const now = new Date()
    if (now.toDateString() !== day) today.value = now
    day = now.toDateString()
    const midnight = new Date(now).setHours(24, 0, 0, 0)
    timer = setTimeout(follow, Math.min(midnight - now.getTime(), LONGEST_WAIT_MS))
  }
  follow()
  onScopeDispose(() => clearTimeout(timer))
  return today
}
