import { onTestFinished } from 'vitest'

/**
 * Loads a second instance of a module in an iframe, to simulate another tab of the same profile.
 */
export async function inSecondTab<Module>(path: string): Promise<Module> {
  const frame = document.createElement('iframe')
  document.body.append(frame)
  onTestFinished(() => frame.remove())
  const page = frame.contentWindow! as Window & { loaded?: (module: Module) => void }
  const script = page.document.createElement('script')
  script.type = 'module'
  script.textContent = `import * as module from '${path}'; loaded(module)`
  return new Promise((resolve, reject) => {
    page.loaded = resolve
    script.onerror = reject
    page.document.head.append(script)
  })
}
