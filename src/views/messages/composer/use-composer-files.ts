import { useEventListener } from '@vueuse/core'
import { type Ref, shallowRef } from 'vue'
import { type PickedFile, pickedFromFile } from '@/files/describe/picked-file'
import { nativePlatform } from '@/platform/native/native-platform'
import { releasePickedCopies } from '@/shell/shared-files/release-picked-copies'
import type { MessageInputProps } from '../component-types'
import { askTextAsFile } from './ask-text-as-file'
import { isOverTextLimit } from './text-size'
import { isForComposer } from './use-outside-typing'

interface ComposerFilesDeps {
  props: Pick<MessageInputProps, 'currentUser' | 'disabledReason' | 'editing' | 'onFilesSelect'>
  chat: Readonly<Ref<string>>
  /** The composer's field, or the disabled one that replaces it. */
  field: () => HTMLElement | null | undefined
  fileInput: Readonly<Ref<HTMLInputElement | null>>
  /** Shows the hold notice and returns true if sending is on hold. */
  stopIfHeld: () => boolean
  reportError: (text: string) => void
}

/** Hands the files that are picked, pasted or dropped, and texts over the limit, to the host. */
export function useComposerFiles(deps: ComposerFilesDeps) {
  const { props, chat, field, fileInput, stopIfHeld, reportError } = deps
  /** The chat that the picker was opened for. Another one may be shown when it closes. */
  let pickingFor: string | undefined
  /** Whether a phone's user is asked what to attach. */
  const isAttachSheetOpen = shallowRef(false)

  function takeFiles(files: readonly File[], target = chat.value, onSent?: () => void): void {
    takePicked(files.map(pickedFromFile), target, onSent)
  }

  function takePicked(files: PickedFile[], target = chat.value, onSent?: () => void): void {
    if (!files.length) return
    if (target === chat.value && !mayTakeNow()) return releasePickedCopies(files)
    void props.onFilesSelect?.(files, target, onSent)
  }

  function mayTakeNow(): boolean {
    if (props.disabledReason) reportError(props.disabledReason)
    return !props.disabledReason && !stopIfHeld()
  }

  function openPicker(): void {
    if (stopIfHeld()) return
    pickingFor = chat.value
    if (nativePlatform.hasNativeFilePicker) isAttachSheetOpen.value = true
    else fileInput.value?.click()
  }

  function onPicked({ target }: Event): void {
    if (!(target instanceof HTMLInputElement)) return
    const files = [...(target.files ?? [])]
    // Otherwise picking the same file again would fire no event.
    target.value = ''
    takeFiles(files, pickingFor)
    pickingFor = undefined
  }

  /** Offers to send a text as a file. `onSent` is called once that file has been sent. */
  async function textAsFile(text: string, onSent?: () => void): Promise<void> {
    const target = chat.value
    const isEditing = Boolean(props.editing)
    const file = await askTextAsFile(text, isEditing, reportError)
    if (file) takeFiles([file], target, onSent)
  }

  // Capturing lets files win over a text that was copied with them.
  useEventListener(document, 'paste', onPaste, { capture: true })

  function onPaste(event: ClipboardEvent): void {
    if (!props.currentUser || !event.clipboardData) return
    const isInField = event.composedPath()[0] === field()
    const files = filesOf(event.clipboardData)
    if (files.length && (isInField || isForComposer(event, field()))) {
      event.preventDefault()
      return takeFiles(files)
    }
    const text = isInField ? event.clipboardData.getData('text/plain') : ''
    if (!isOverTextLimit(text)) return
    event.preventDefault()
    void textAsFile(text)
  }

  return {
    takeFiles,
    openPicker,
    onPicked,
    textAsFile,
    isAttachSheetOpen,
    takeNativeFiles: (files: PickedFile[]): void => takePicked(files, pickingFor),
  }
}

const filesOf = ({ files, items }: DataTransfer): File[] =>
  files.length ? [...files] : [...items].flatMap((item) => item.getAsFile() ?? [])
