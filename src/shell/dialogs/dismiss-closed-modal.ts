/**
 * Closes a modal again that was closed before it appeared; call it on `will-present`. Ionic opens a modal that is
 * created with `is-open` a frame later, and does not look whether that still holds.
 */
export function dismissClosedModal({ target }: Event): void {
  const modal = target as HTMLIonModalElement
  if (!modal.isOpen) void modal.dismiss()
}
