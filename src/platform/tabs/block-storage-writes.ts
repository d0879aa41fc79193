type SetItem = (this: Storage, key: string, value: string) => void

/** The browser's own method while writes are blocked. */
let setItem: SetItem | undefined

/**
 * Makes every write to localStorage and sessionStorage throw, as if they were full, except for the
 * given key. A tab that loses its data to a device reset still runs, and would otherwise save
 * drafts, scroll positions and unsent messages of the erased account when it is left.
 */
export function blockStorageWrites(exceptKey: string): void {
  if (setItem || typeof Storage === 'undefined') return
  const original = Reflect.get(Storage.prototype, 'setItem') as SetItem
  setItem = original
  Storage.prototype.setItem = function (key, value) {
    if (key !== exceptKey) throw new Error('The device is being reset')
    original.call(this, key, value)
  }
}

export function allowStorageWrites(): void {
  if (setItem) Storage.prototype.setItem = setItem
  setItem = undefined
}
