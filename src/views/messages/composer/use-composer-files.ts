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

  /** Resolves with whether any of the files were sent. */
  const takeFiles = (files: readonly File[], target?: string): Promise<boolean> =>
    takePicked(files.map(pickedFromFile), target)

  async function takePicked(files: PickedFile[], target = chat.value): Promise<boolean> {
    if (!files.length || !props.onFilesSelect) return false
    if (target !== chat.value || mayTakeNow()) return props.onFilesSelect(files, target)
    releasePickedCopies(files)
    return false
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
    void takeFiles(files, pickingFor)
    pickingFor = undefined
  }

  /** Offers to send a text as a file. Resolves with whether that file was sent. */
  async function textAsFile(text: string): Promise<boolean> {
    const target = chat.value
    const isEditing = Boolean(props.editing)
    const file = await askTextAsFile(text, isEditing, reportError)
    return file ? takeFiles([file], target) : false
  }

  // Capturing lets files win over a text that was copied with them.
  useEventListener(document, 'paste', onPaste, { capture: true })

  function onPaste(event: ClipboardEvent): void {
    if (!props.currentUser || !event.clipboardData) return
    const isInField = event.composedPath()[0] === field()
    const files = filesOf(event.clipboardData)
    if (files.length && (isInField || isForComposer(event, field()))) {
      event.preventDefault()
      return void takeFiles(files)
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
    takeNativeFiles: (files: PickedFile[]): void => void takePicked(files, pickingFor),
  }
}

const filesOf = ({ files, items }: DataTransfer): File[] =>
  files.length ? [...files] : [...items].flatMap((item) => item.getAsFile() ?? [])
