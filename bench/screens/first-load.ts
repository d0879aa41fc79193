import { gzipSync } from 'node:zlib'
import { build, type Rolldown } from 'vite'
import { bench } from '../bench'

const size = firstLoad()

export default bench({
  in: 'node',
  measures: [
    {
      name: 'scripts and styles of the first load, gzip',
      atMost: 400,
      unit: 'KB',
      ours: () => size,
    },
  ],
})

async function firstLoad(): Promise<number> {
  const { output } = (await build({
    logLevel: 'warn',
    build: { write: false },
  })) as Rolldown.RolldownOutput
  const files = new Map(
    output.map((file) => [file.fileName, file.type === 'chunk' ? file.code : file.source]),
  )
  // index.html references the entry script, its static imports and the style sheets.
  const named = String(files.get('index.html')).matchAll(/"\/(assets\/[^"]+\.(?:js|css))"/g)
  const sizes = Array.from(named, ([, name = '']) => gzipSync(files.get(name) ?? '').length)
  return sizes.reduce((sum, size) => sum + size, 0) / 1000
}
