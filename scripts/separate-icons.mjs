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
