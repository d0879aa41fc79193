import { showToast } from '@/shell/dialogs/toast'

/** Shows how an action ended: a success for two seconds, a warning or failure for three. */
export function showOutcome(color: 'success' | 'warning' | 'danger', message: string): void {
  void showToast({ message, color, duration: color === 'success' ? 2000 : 3000 })
}
