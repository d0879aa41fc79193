import { readFileSync } from 'node:fs'

/**
 * Returns a Vite plugin that makes each icon a module of its own. Otherwise the first load would
 * contain the icons of all features, because ionicons keeps them in one module.
 */
export function separateIcons() {
  const icons = new Map()
  return {
    name: 'separate-icons',
    apply: 'build',
    load: {
      filter: { id: /ionicons[\\/]icons[\\/]index\.mjs/ },
      handler(id) {
        const [file, icon] = id.split('?icon=')
        if (!icons.size)
          for (const [code, name] of readFileSync(file, 'utf8').matchAll(
            /^export const (\w+) = .*/gm,
          ))
            icons.set(name, code)
        const exportFrom = (name) => `export { ${name} } from '${file}?icon=${name}'`
        const code = icon ? icons.get(icon) : [...icons.keys()].map(exportFrom).join('\n')
        return { code, moduleSideEffects: false }
      },
    },
  }
}

/**
 * Returns a Vite plugin that loads Ionic's modal with the first dialog. Otherwise it would belong to
 * the first load, because @ionic/vue keeps all components in one module. A second copy of that module
 * provides the modal, which shares no state with the others; the build drops the rest of the copy.
 */
export function separateModal() {
  return {
    name: 'separate-modal',
    apply: 'build',
    load: {
      filter: { id: /@ionic[\\/]vue[\\/]dist[\\/]index\.js/ },
      handler(id) {
        const [file, isModal] = id.split('?modal')
        const code = readFileSync(file, 'utf8')
        if (isModal !== undefined) return { code, moduleSideEffects: false }
        return code.replace(/^const IonModal = .*/m, `import { IonModal } from '${file}?modal'`)
      },
    },
  }
}
