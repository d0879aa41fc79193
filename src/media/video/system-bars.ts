import { getShellBridge, shellPlugin } from '@/platform/native/plugins'

interface DevicePlugin {
  systemBars(args: { hidden: boolean }): Promise<unknown>
}

let applied = false
/** The shell gets one call at a time: the bars must end as the last caller wanted them. */
let turn = Promise.resolve()

/** Hides or shows a phone's status and navigation bars. A failed call is made up for by the next. */
export const setSystemBarsHidden = (hidden: boolean): Promise<void> =>
  (turn = turn.then(() => apply(hidden)))

async function apply(hidden: boolean): Promise<void> {
  if (hidden === applied || getShellBridge()?.platform === 'desktop') return
  try {
    const device = shellPlugin<DevicePlugin>('KivDevice')
    if (!device) return
    await device.systemBars({ hidden })
    applied = hidden
  } catch (error) {
    console.warn('[Полосы] оболочка не сменила системные полосы', error)
  }
}
