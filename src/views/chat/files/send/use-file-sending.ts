import { computed, shallowReactive, shallowRef, watch } from 'vue'
import { ValueLatch } from '@/base/latch'
import type { PickedFile } from '@/files/describe/picked-file'
import { noteUnsent } from '@/shell/files-in-flight'
import { closeOnNavigation } from '@/shell/navigation/overlays'
import { releasePickedCopies } from '@/shell/shared-files/release-picked-copies'
import { suspendReadMarksWhile } from '@/shell/suspend-read-marks'
import { ComposerDrafts as drafts } from '@/stores/drafts'
import { readRefusalText, showRefusals, sizeRefusalText } from './file-refusals'
import {
  addPendingFiles,
  emptyPendingFiles,
  filterPendingFiles,
  type PendingFiles,
  removePendingFile,
  splitBySizeLimit,
} from './pending-files'

export type FileSending = ReturnType<typeof useFileSending>

/**
 * Holds the files and the caption of the send dialog, which is open whenever there are files. If the user
 * is taken to another page, the dialog closes, and opens again once `shownChat` returns its chat. If the user
 * answers a call in that chat, it opens again after the call.
 */
export function useFileSending(
  shownChat: () => string | undefined,
  isInCall: () => boolean = () => false,
) {
  const pending = shallowRef(emptyPendingFiles())
  const caption = shallowRef('')
  const isOpen = computed(() => pending.value.files.length > 0)
  /** The files whose readability is being checked. */
  const probed = shallowRef<readonly PickedFile[]>([])
  const unreadable = new WeakSet<PickedFile>()
  /** Gets the files that the open dialog sends in the end, or none if it is dismissed. */
  let outcome = new ValueLatch<readonly PickedFile[]>()
  /** What the dialog held when it was closed without the user's doing, by chat. */
  const unfinished = shallowReactive(
    new Map<string | undefined, { files: PendingFiles; text: string; result: typeof outcome }>(),
  )

  /** Empties the dialog. Returns its files, and a function that reports which of them were sent. */
  function take() {
    const { files } = pending.value
    const report = outcome.set.bind(outcome)
    pending.value = emptyPendingFiles()
    outcome = new ValueLatch()
    return { files, report }
  }
  /** Dismisses the dialog. What was typed there goes to the composer, unless that has a text. */
  function clear(): void {
    const { chat } = pending.value
    if (chat && !drafts.draft(chat).trim()) drafts.setDraft(chat, caption.value)
    const { files, report } = take()
    report([])
    releasePickedCopies(files)
  }
  function setAside(): void {
    const files = pending.value
    unfinished.set(files.chat, { files, text: caption.value, result: outcome })
    take()
  }
  /** Fills the dialog, unless it is open, with what it last held for a chat. */
  function resume(chat: string | undefined): void {
    if (isOpen.value) return
    const earlier = unfinished.get(chat)
    unfinished.delete(chat)
    caption.value = earlier?.text ?? ''
    if (!earlier) return
    outcome = earlier.result
    pending.value = filterPendingFiles(earlier.files, (file) => !unreadable.has(file))
  }
  closeOnNavigation(() => isOpen.value, clear, { setAside })
  // The size tells of a dialog that was closed although its chat is still shown.
  watch([shownChat, isInCall, () => unfinished.size], ([chat, inCall], [before]) => {
    if (chat && (chat !== before || !inCall)) resume(chat)
  })
  suspendReadMarksWhile('file-preview', () => isOpen.value)
  const unsent = () => [pending.value, ...[...unfinished.values()].map(({ files }) => files)]
  watch(unsent, (all, _, onCleanup) => {
    const names = all.flatMap(({ files }) => files.map(({ name }) => name))
    if (names.length) onCleanup(noteUnsent(names))
  })
  /** What the user has typed for the same files, by chat. */
  const captions = () =>
    new Map([
      [pending.value.chat, caption.value],
      ...[...unfinished].map(([chat, { text }]) => [chat, text] as const),
    ])
  watch(captions, (now, before) => {
    for (const chat of new Set([...before.keys(), ...now.keys()]))
      if (chat && now.get(chat) !== before.get(chat)) drafts.keepCaption(chat, now.get(chat) ?? '')
  })

  /**
   * Adds files to the dialog, without those that are too large or cannot be read. Resolves with whether
   * any of them were sent.
   */
  async function add(files: readonly PickedFile[], chat?: string): Promise<boolean> {
    const { accepted, refused } = splitBySizeLimit(files)
    if (accepted.length) resume(chat)
    const sending = outcome.when()
    pending.value = addPendingFiles(pending.value, accepted, chat)
    releasePickedCopies(refused)
    probed.value = [...probed.value, ...accepted]
    const failures = await Promise.all(accepted.map(readRefusalText))
    const failed = accepted.filter((_, index) => failures[index])
    for (const file of failed) unreadable.add(file)
    if (failed.length)
      pending.value = filterPendingFiles(pending.value, (file) => !unreadable.has(file))
    probed.value = probed.value.filter((file) => !accepted.includes(file))
    showRefusals([...refused.map(sizeRefusalText), ...failures.flatMap((text) => text ?? [])])
    const sent = await sending
    return accepted.some((file) => sent.includes(file))
  }

  return {
    pending: computed(() => pending.value),
    caption,
    isOpen,
    /** Turns true at the first opening, when the dialog's code is loaded. */
    wasOpened: computed<boolean>((before) => before || isOpen.value),
    isProbing: computed(() => probed.value.some((file) => pending.value.files.includes(file))),
    add,
    take,
    clear,
    remove(index: number): void {
      if (pending.value.files.length === 1) return clear()
      releasePickedCopies(pending.value.files.slice(index, index + 1))
      pending.value = removePendingFile(pending.value, index)
    },
  }
}
