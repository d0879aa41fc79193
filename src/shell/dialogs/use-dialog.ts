import { shallowReactive } from 'vue'
import { closeOnNavigation } from '../navigation/overlays'
import { suspendReadMarksWhile } from '../suspend-read-marks'

export interface Dialog<Subject = void> {
  readonly isOpen: boolean
  /** Turns true at the first opening. Render a lazily loaded dialog only from then on. */
  readonly wasOpened: boolean
  /** What the dialog was opened for, such as a chat. Kept while the dialog fades out. */
  readonly subject: Subject | undefined
  /** While true, nothing closes the dialog, because its work must not be interrupted. */
  isHeld: boolean
  open: (subject: Subject) => void
  close: () => void
}

/**
 * Holds the state of a dialog. It keeps the subject that it was opened for, closes when the URL
 * changes, and suspends read marks while it is open. `name` is used for logging.
 */
export function useDialog<Subject = void>(name: string): Dialog<Subject> {
  const dialog: Dialog<Subject> = shallowReactive({
    isOpen: false,
    wasOpened: false,
    subject: undefined,
    isHeld: false,
    open: (subject) => void Object.assign(dialog, { subject, wasOpened: true, isOpen: true }),
    close: () => void Object.assign(dialog, { isOpen: dialog.isOpen && dialog.isHeld }),
  })
  closeOnNavigation(() => dialog.isOpen, dialog.close)
  suspendReadMarksWhile(name, () => dialog.isOpen)
  return dialog
}
