// Runs one benchmark and prints its results against their limits: npm run bench -- AREA/NAME
import { mkdir, mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chromium } from 'playwright'
import { build } from 'vite'
import { devConfig } from '../scripts/config-script.mjs'
import { importTypeScript } from '../scripts/modules.mjs'
import { chromiumOptions } from '../scripts/setup.mjs'

const RUNS = Number(process.env.RUNS ?? 5)

// Measure the production builds of the packages.
process.env.NODE_ENV = 'production'

const names = (await readdir('bench', { recursive: true }))
  .map((file) => file.replaceAll('\\', '/').match(/^((?!support\/)[\w-]+\/[\w-]+)\.ts$/)?.[1])
  .filter(Boolean)
  .sort((a, b) => a.localeCompare(b))
const name = process.argv[2]
if (names.includes(name)) await run()
else console.log(`npm run bench -- NAME, with one of these names:\n  ${names.join('\n  ')}`)

async function run() {
  // Benchmarks keep their builds and databases there. It is missing after a fresh installation.
  await mkdir('node_modules/.cache', { recursive: true })
  const { startRelay } = await importTypeScript('dev/relay/relay.ts')
  const relay = await startRelay({ record: false })
  // Inspect the source instead of importing it: a Chromium benchmark may fail to load in Node.
  const inChromium = /\bin: 'chromium'/.test(await readFile(`bench/${name}.ts`, 'utf8'))
  const bench = await (inChromium ? openInChromium(relay.url) : openInNode())
  try {
    for (const [index, measure] of bench.measures.entries())
      console.log(
        verdict(measure, await figures(measure, (side) => bench.run(index, side, relay.url))),
      )
  } finally {
    await bench.close?.()
    await relay.stop()
  }
}

async function openInNode() {
  return (await importTypeScript(`bench/${name}.ts`)).default
}

async function openInChromium(relay) {
  // Avoid the system's temp folder: it may be in memory, and the database must be on disk.
  const folder = await mkdtemp('node_modules/.cache/bench-')
  const built = join(folder, 'page')
  const entry = `bench/${name}.ts`
  // Two separate builds: in a common one, the code that both use would be split into hundreds of
  // small files, and the app would load more slowly than it does for its users.
  await build({ logLevel: 'warn', build: { outDir: built } })
  await build({
    logLevel: 'warn',
    build: {
      outDir: built,
      emptyOutDir: false,
      rolldownOptions: { input: entry, preserveEntrySignatures: 'strict' },
    },
  })
  const manifest = JSON.parse(await readFile(join(built, '.vite/manifest.json')))
  const { file } = manifest[entry]
  const styles = stylesOf(manifest, entry).map(
    (sheet) => `<link rel="stylesheet" href="/${sheet}">`,
  )
  const head = ['<!doctype html><link rel="icon" href="data:,">', ...styles].join('')
  await writeFile(join(built, 'bench.html'), `${head}<body></body>`)

  const { servePage } = await importTypeScript('dev/page/serve.ts')
  const server = await servePage(built, devConfig(relay))
  const options = chromiumOptions({ hasThreadedGc: true })
  const browser = await chromium.launchPersistentContext(join(folder, 'profile'), options)
  const page = await browser.newPage()
  page.on('console', (line) => line.type() === 'error' && console.error(line.text()))
  page.on('pageerror', (error) => console.error(error))
  await page.goto(`${server.url}bench.html`)
  return {
    measures: await page.evaluate(async (module) => {
      const { measures } = (await import(module)).default
      return measures.map((measure) => ({ ...measure, bare: !!measure.bare, ours: true }))
    }, `/${file}`),
    run: (...args) =>
      page.evaluate(
        async ([module, ...rest]) => (await import(module)).default.run(...rest),
        [`/${file}`, ...args],
      ),
    async close() {
      await browser.close()
      await server.close()
      await rm(folder, { recursive: true })
    },
  }
}

/**
 * Returns the style sheets of a build entry, including those of the chunks it shares with the app.
 */
function stylesOf(manifest, entry, seen = new Set()) {
  if (seen.has(entry)) return []
  seen.add(entry)
  const { css = [], imports = [] } = manifest[entry]
  return [...imports.flatMap((name) => stylesOf(manifest, name, seen)), ...css]
}

/**
 * Runs the baseline and our implementation alternately, after one warm-up round, and returns the
 * median of each.
 */
async function figures({ bare }, runSide) {
  const sides = bare ? { bare: [], ours: [] } : { ours: [] }
  for (let turn = 0; turn <= RUNS; turn++)
    for (const [side, taken] of Object.entries(sides)) {
      const figure = await runSide(side)
      if (turn > 0) taken.push(figure)
    }
  return Object.fromEntries(
    Object.entries(sides).map(([side, taken]) => [side, taken.sort((a, b) => a - b)[RUNS >> 1]]),
  )
}

function verdict({ name: measured, atMost, unit = 'ms' }, { bare, ours }) {
  const figure = bare === undefined ? ours : ours / bare
  const against =
    bare === undefined
      ? `at most ${atMost} ${unit}`
      : `bare ${bare.toFixed(1)} ${unit}, ${figure.toFixed(2)} times, at most ${atMost}`
  const mark = figure > atMost ? '   ABOVE THE LIMIT' : ''
  return `${measured}: ${ours.toFixed(1)} ${unit} (${against})${mark}`
}
