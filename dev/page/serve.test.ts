/*
 * Runs the page server against a small temporary build and checks routing, headers, replaced
 * answers and what gets logged. One folder and one server are shared by the whole suite, so a test
 * that swaps the root or replaces an answer changes what later tests see. Requests go through a
 * raw HTTP client, so that odd paths reach the server unchanged.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import project from '../../package.json'
import { servePage, type ServedPage } from './serve'

describe('servePage', () => {
  let folder: string
  let page: ServedPage

  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'page-'))
    await mkdir(join(folder, 'dist/assets'), { recursive: true })
    // Lies beside "dist", so "/../secret.txt" names a file that exists. Its 404 therefore comes
    // from the check on the root, not from a missing file.
    await writeFile(join(folder, 'secret.txt'), 'outside')
    await writeFile(join(folder, 'dist/index.html'), 'the page')
    await writeFile(join(folder, 'dist/sw.js'), 'worker')
    await writeFile(join(folder, 'dist/assets/app.js'), 'code')
    page = await servePage(join(folder, 'dist'), { defaultServerUrl: 'ws://relay' })
  })
  afterAll(async () => {
    await page.close()
    await rm(folder, { recursive: true })
  })

  /** Requests the path verbatim. `fetch` would normalize it first. */
  const ask = (path: string, method = 'GET') =>
    new Promise<{ status: number; body: string; header: (name: string) => unknown }>(
      (done, failed) =>
        request(page.url, { path, method, agent: false }, async (answer) => {
          let body = ''
          for await (const part of answer) body += part
          done({ status: answer.statusCode ?? 0, body, header: (name) => answer.headers[name] })
        })
          .on('error', failed)
          .end(),
    )

  // Apart from "/index.html", none of these names a file in the build, so the body shows that the
  // route pattern matched. In the last case the server cuts the query off before matching.
  it.each([
    '/',
    '/index.html',
    '/join/abc',
    '/invite/abc/def',
    '/chat',
    '/chat/dev%3A1/settings',
    '/profile',
    '/profile/x',
    '/me',
    '/me/write',
    '/network',
    '/memory',
    '/downloads-queue',
    '/background',
    '/join/abc?key=1',
  ])('serves index.html for the app route %s', async (path) => {
    const answer = await ask(path)
    expect(answer).toMatchObject({ status: 200, body: 'the page' })
    expect(answer.header('content-type')).toContain('text/html')
    expect(await ask(path, 'HEAD')).toMatchObject({ status: 200, body: '' })
  })

  // Each fails differently: "/assets" and "//" resolve to folders, "/join" lacks the slash its
  // route needs, "/chatter" only begins like a route, "%2f" becomes a slash before the root is
  // checked, and "/%" cannot be decoded.
  it.each([
    '/assets/gone.js',
    '/assets',
    '/join',
    '/chatter',
    '/me/read',
    '/../secret.txt',
    '/..%2fsecret.txt',
    '/%',
    '//',
  ])('responds with 404 to %s', async (path) => {
    const answer = await ask(path)
    expect(answer).toMatchObject({ status: 404, body: '' })
    // The headers are set before the file is read, so a 404 carries them too.
    expect(answer.header('referrer-policy')).toBe('no-referrer')
  })

  it('serves static files, and lets only assets be cached', async () => {
    const code = await ask('/assets/app.js')
    expect(code).toMatchObject({ status: 200, body: 'code' })
    expect(code.header('content-type')).toBe('text/javascript')
    expect(code.header('referrer-policy')).toBe('no-referrer')
    expect(code.header('cache-control')).toContain('immutable')
    expect((await ask('/sw.js')).header('cache-control')).toBe('no-store')
    // The build has no such file: the body is generated from the config passed in `beforeAll`.
    const config = await ask('/config.js')
    expect(config.body).toContain('ws://relay')
    expect(config.header('cache-control')).toBe('no-store')
  })

  it('swaps the folder and replaces single answers', async () => {
    await mkdir(join(folder, 'next'))
    await writeFile(join(folder, 'next/index.html'), 'the next release')
    // Takes effect without a restart, because the root is looked up anew for each file read.
    page.swap(join(folder, 'next'))
    page.answer('/updates/apps.json', { body: '{}' })
    expect(await ask('/')).toMatchObject({ body: 'the next release' })
    expect(await ask('/assets/app.js')).toMatchObject({ status: 404 })
    expect(await ask('/updates/apps.json')).toMatchObject({ status: 200, body: '{}' })
    // Restores the shared server. Dropping the answer exposes the build again, which has no
    // "/updates", hence the 404.
    page.swap(join(folder, 'dist'))
    page.answer('/updates/apps.json')
    expect(await ask('/updates/apps.json')).toMatchObject({ status: 404 })
  })

  it('serves the index of a folder of app builds, if there is one', async () => {
    // Answers are keyed by the resolved file, so the request for "/updates/android/" finds this
    // one only after "index.html" is appended.
    page.answer('/updates/android/index.html', { body: 'for phones' })
    expect(await ask('/updates/android/')).toMatchObject({ status: 200, body: 'for phones' })
    expect(await ask('/updates/desktop/')).toMatchObject({ status: 404 })
  })

  it("responds to /api/health with the package's version", async () => {
    const health = await ask('/api/health')
    expect(health.header('content-type')).toBe('application/json')
    expect(JSON.parse(health.body)).toEqual({ version: project.version })
  })

  it("never logs a URL's query string", async () => {
    // The server runs in this process, so the spies see its output too.
    const outputs = [process.stdout, process.stderr].map((stream) => vi.spyOn(stream, 'write'))
    await ask('/join/abc?key=hush')
    // A path that cannot be decoded covers the failure branch as well.
    await ask('/%?key=hush')
    const written = outputs.flatMap(({ mock }) => mock.calls.map(String)).join()
    vi.restoreAllMocks()
    expect(written).not.toContain('hush')
  })
})
