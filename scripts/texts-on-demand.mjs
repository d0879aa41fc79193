import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { readSourceGraph } from './check-layers.mjs'

const ENTRY = 'src/main.ts'
const TABLE = 'src/locales/on-demand.ts'

/**
 * Returns a line for each file below `root`/src that names one of the `keys` of the table on demand,
 * but can be loaded without it.
 *
 * What is loaded together is the entry, or the target of an `import()`, with all its static imports.
 * The table must be one of them.
 */
export function findMissingTables(root, keys) {
  const graph = readSourceGraph(root)
  const files = [...graph.keys()].filter((file) => !file.endsWith('.test.ts'))
  const targetsOf = (file, isWanted) =>
    graph.get(file).flatMap((found) => (found.target && isWanted(found) ? found.target : []))

  const starts = files.flatMap((file) => targetsOf(file, ({ isDynamic }) => isDynamic))
  const withoutTable = new Set()
  for (const start of new Set([ENTRY, ...starts])) {
    const together = new Set([start])
    for (const file of together)
      for (const target of targetsOf(file, ({ isDynamic, isType }) => !isDynamic && !isType))
        together.add(target)
    if (!together.has(TABLE)) for (const file of together) withoutTable.add(file)
  }
  return files.flatMap((file) => {
    if (!withoutTable.has(file)) return []
    const named = namedKeys(readFileSync(join(root, file), 'utf8'), keys)
    return named.length ? `${file}: ${named.join(', ')}` : []
  })
}

/**
 * Returns the keys that stand in the source, whole or in part: a key that is built at run time begins
 * with a literal that has at least its first dot.
 */
function namedKeys(source, keys) {
  const literals = source.matchAll(/['"`](\w+\.[\w.-]*)(?=['"`]|\$\{)/g)
  const beginnings = [...new Set(Array.from(literals, ([, literal]) => literal))]
  return keys.filter((key) => beginnings.some((beginning) => key.startsWith(beginning)))
}
