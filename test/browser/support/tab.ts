import { onTestFinished } from 'vitest'

/** Loads a module of the app once more, in a second tab of the same browser profile. */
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
