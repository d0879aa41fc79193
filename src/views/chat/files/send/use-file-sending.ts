import { computed, shallowRef, watch } from 'vue'
import { ValueLatch } from '@/base/latch'
import type { PickedFile } from '@/files/describe/picked-file'
import { noteUnsent } from '@/shell/files-in-flight'
import { closeOnNavigation } from '@/shell/navigation/overlays'
import { releasePickedCopies } from '@/shell/shared-files/release-picked-copies'
import { suspendReadMarksWhile } from '@/shell/suspend-read-marks'
import { readRefusalText, showRefusals, sizeRefusalText } from './file-refusals'
import {
  addPendingFiles,
  emptyPendingFiles,
  filterPendingFiles,
  removePendingFile,
  splitBySizeLimit,
} from './pending-files'

export type FileSending = ReturnType<typeof useFileSending>

/** Holds the files of the send dialog, which is open whenever there are any. */
export function useFileSending() {
  const pending = shallowRef(emptyPendingFiles())
  const isOpen = computed(() => pending.value.files.length > 0)
  /** The files whose readability is being checked. */
  const probed = shallowRef<readonly PickedFile[]>([])
  /** Gets the files that the open dialog sends in the end, or none if it is dismissed. */
  let outcome = new ValueLatch<readonly PickedFile[]>()

  /** Empties the dialog. Returns its files, and a function that reports which of them were sent. */
  function take() {
    const { files } = pending.value
    const report = outcome.set.bind(outcome)
    pending.value = emptyPendingFiles()
    outcome = new ValueLatch()
    return { files, report }
  }
  function clear(): void {
    const { files, report } = take()
    report([])
    releasePickedCopies(files)
  }
  closeOnNavigation(() => isOpen.value, clear)
  suspendReadMarksWhile('file-preview', () => isOpen.value)
  watch(pending, ({ files }, _, onCleanup) => {
    if (files.length) onCleanup(noteUnsent(files.map(({ name }) => name)))
  })

  /**
   * Adds files to the dialog, without those that are too large or cannot be read. Resolves with whether
   * any of them were sent.
   */
  async function add(files: readonly PickedFile[], chat?: string): Promise<boolean> {
    const { accepted, refused } = splitBySizeLimit(files)
    const sending = outcome.when()
    pending.value = addPendingFiles(pending.value, accepted, chat)
    releasePickedCopies(refused)
    probed.value = [...probed.value, ...accepted]
    const failures = await Promise.all(accepted.map(readRefusalText))
    const unreadable = new Set(accepted.filter((_, index) => failures[index]))
    if (unreadable.size)
      pending.value = filterPendingFiles(pending.value, (file) => !unreadable.has(file))
    probed.value = probed.value.filter((file) => !accepted.includes(file))
    showRefusals([...refused.map(sizeRefusalText), ...failures.flatMap((text) => text ?? [])])
    const sent = await sending
    return accepted.some((file) => sent.includes(file))
  }

  return {
    pending: computed(() => pending.value),
    isOpen,
    /** Turns true at the first opening, when the dialog's code is loaded. */
    wasOpened: computed<boolean>((before) => before || isOpen.value),
    isProbing: computed(() => probed.value.some((file) => pending.value.files.includes(file))),
    add,
    take,
    clear,
    remove(index: number): void {
      releasePickedCopies(pending.value.files.slice(index, index + 1))
      pending.value = removePendingFile(pending.value, index)
    },
  }
}
