// Checks the direction of imports in src/: node scripts/check-layers.mjs [ROOT]
import { readFileSync, readdirSync } from 'node:fs'
import { join, posix } from 'node:path'
import { fileURLToPath } from 'node:url'
import ts from 'typescript'

/**
 * The folders of src/, lowest layer first. A folder may import from itself and from earlier rows.
 * Folders that share a row may not import each other.
 */
const LAYERS = [
  ['base'],
  ['platform'],
  ['locales', 'styles'],
  ['protocol'],
  ['text'],
  ['keys'],
  ['storage'],
  ['search', 'relay', 'sync'],
  ['collections'],
  ['files'],
  ['account'],
  ['stickers'],
  ['chat'],
  ['invites'],
  ['knocks'],
  ['contacts'],
  ['calls', 'folder-sync'],
  ['client'],
  ['themes'],
  ['stores'],
  ['shell'],
  ['media'],
  ['views'],
  ['diagnostics'],
  ['pages'],
  ['app'],
]

/**
 * Screens read the engine's state through the stores, so that only the engine and the stores can
 * change it. They may import its types.
 */
const isTypesOnly = (from, to) => from === 'views' && to === 'chat'

const rankOf = new Map(LAYERS.flatMap((folders, rank) => folders.map((name) => [name, rank])))

/** Returns one line for each import under `root`/src that breaks a rule. */
export function checkLayers(root) {
  const graph = new Map()
  const problems = []
  for (const [file, imports] of readSourceGraph(root)) {
    for (const { specifier, path, isType } of imports) {
      const problem = checkImport(file, specifier, path, isType)
      if (problem) problems.push(`${file}: "${specifier}" ${problem}`)
    }
    const targets = imports.flatMap(({ target }) => target ?? [])
    graph.set(file, targets)
  }
  return [...problems, ...findCycles(graph)]
}

/** Returns the imports of each file in `root`/src. The `target` of an import is a file there. */
export function readSourceGraph(root) {
  const files = new Set(listSourceFiles(root))
  const importsOf = (file) =>
    readImports(join(root, file)).map((found) => {
      const path = toProjectPath(file, found.specifier)
      const target = path && [path, `${path}.ts`, `${path}/index.ts`].find((it) => files.has(it))
      return { ...found, path, target }
    })
  return new Map([...files].map((file) => [file, importsOf(file)]))
}

function checkImport(file, specifier, path, isType) {
  // Tests may combine layers, and they run in Node.
  const isTest = file.endsWith('.test.ts')
  if (!path) return !isTest && specifier.startsWith('node:') && 'exists only in Node'
  if (!path.startsWith('src/')) return !isTest && 'is not part of the app'

  const [from, to] = [folderOf(file), folderOf(path)]
  const isAlias = specifier.startsWith('@/')
  if (from === to) return isAlias && file !== 'src/main.ts' && 'should be relative'
  if (!isAlias) return 'should start with "@/"'
  if (isTest) return false
  const unlisted = [from, to].find((folder) => !rankOf.has(folder))
  if (unlisted) return `needs "${unlisted}" in the table of layers`
  if (isTypesOnly(from, to) && !isType) return 'may only be imported as types'
  return rankOf.get(to) >= rankOf.get(from) && `is not in a layer below "${from}"`
}

/** The entry module, src/main.ts, belongs to the top layer. */
const folderOf = (path) => (path === 'src/main.ts' ? 'app' : path.split('/')[1])

function listSourceFiles(root) {
  return readdirSync(join(root, 'src'), { recursive: true })
    .map((file) => `src/${file.replaceAll('\\', '/')}`)
    .filter((file) => /\.(ts|vue)$/.test(file))
    .sort()
}

/** Returns a file's imports, including type imports, re-exports and `import()`. */
function readImports(file) {
  const source = readFileSync(file, 'utf8')
  const script = file.endsWith('.vue')
    ? [...source.matchAll(/<script\b.*>$([\s\S]*?)<\/script>/gm)].map(([, code]) => code).join('\n')
    : source
  return ts.preProcessFile(script).importedFiles.map(({ fileName, pos }) => ({
    specifier: fileName,
    isType: isTypeImport(script, pos),
    isDynamic: /\bimport\(\s*['"]?$/.test(script.slice(0, pos)),
  }))
}

/** Whether the module name at `pos` belongs to an `import type` or `export type`. */
const isTypeImport = (script, pos) =>
  /(^|\n)(import|export) type [^'"(]*['"]?$/.test(script.slice(0, pos))

/** Resolves a specifier to a path from the project root. Returns undefined for a package. */
function toProjectPath(file, specifier) {
  const path = specifier.replace(/\?.*/, '')
  if (path.startsWith('@/')) return `src/${path.slice(2)}`
  if (/^@(dev|test)\//.test(path)) return path.slice(1)
  if (path.startsWith('.')) return posix.join(posix.dirname(file), path)
}

function findCycles(graph) {
  const cycles = []
  const visited = new Set()
  const stack = []
  const visit = (file) => {
    const start = stack.indexOf(file)
    if (start >= 0)
      cycles.push(`${file}: import cycle ${[...stack.slice(start), file].join(' > ')}`)
    if (visited.has(file)) return
    visited.add(file)
    stack.push(file)
    for (const target of new Set(graph.get(file))) visit(target)
    stack.pop()
  }
  for (const file of graph.keys()) visit(file)
  return cycles
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const problems = checkLayers(process.argv[2] ?? fileURLToPath(new URL('..', import.meta.url)))
  for (const problem of problems) console.error(problem)
  if (problems.length) process.exitCode = 1
}
