/*
 * Connects the pages of a Playwright context to a shell object that lives in Node. `setUpPage`
 * runs in the page and builds a proxy for each method that the shell offers; a proxy calls the
 * `callShell` binding, which runs the real method and sends back its result. Bytes, functions,
 * listener handles and errors cannot cross as they are, so small reference objects stand for them
 * until the other side turns them back. Callback numbers are indexes into an array in the page,
 * handle numbers into one in Node.
 */
import type { BrowserContext, Page } from 'playwright'
import type { PlatformPosterFrame } from '@/files/shell/types'
import { BYTES_KEY_LENGTH, type BytesRef, startByteParcels } from './byte-parcels'
import { followWithPictures } from './pictures'
import type { Shell } from './types'

type Group = 'globals' | 'plugins'
type Method = (...args: unknown[]) => unknown
/** Stands for a function argument, which cannot leave the page. */
type CallbackRef = { shellCallback: number }
/** Stands for the handle of a registered listener, which cannot leave the shell. */
type HandleRef = { shellHandle: number }
/** Stands for a thrown error, whose code a binding would drop. */
type ErrorRef = { shellError: { message: string; code?: unknown } }

/**
 * Where the shell's server appears on the page's own origin, as it does in a real shell. The content
 * security policy would block any other origin.
 */
const SHELL_PATH = '/shell/'
const BYTES_PATH = '/shell-bytes/'

/**
 * Goes to the page as the argument of an init script, so it must be plain data. That is why it
 * lists the names of methods and not the methods.
 */
interface PageSetup {
  platform: Shell['platform']
  shellPath: string
  bytesPath: string
  bytesKeyLength: number
  bytesSocket: string
  pickedPaths: Record<string, string>
  /** The method names of each global and each plugin. */
  methods: Record<Group, [name: string, methods: string[]][]>
}

declare global {
  var callShell: (group: Group, name: string, method: string, args: unknown[]) => Promise<unknown>
  var removeShellListener: (handle: number) => Promise<void>
  var startInShell: () => Promise<void>
  var shellCallbacks: Method[]
}

/**
 * Makes every page that a browser context loads from now on run inside the shell. `pickedPaths` maps
 * the names of picked files to the paths that the desktop shell reports for them.
 */
export async function installShell(
  context: BrowserContext,
  shell: Shell,
  pickedPaths: Record<string, string> = {},
): Promise<void> {
  await routeShellFiles(context, shell)
  const parcels = await startByteParcels()
  context.once('close', () => parcels.close())
  await routeTo(context, BYTES_PATH, parcels.fetchUrl)
  const handles: { page: Page; remove(): unknown }[] = []
  await context.exposeBinding('removeShellListener', (_, handle: number) =>
    handles[handle]?.remove(),
  )
  await context.exposeBinding('startInShell', ({ page, frame }) => {
    // Init scripts run in subframes too. Without this check, a loading iframe would remove the
    // listeners of the page around it.
    if (frame !== page.mainFrame()) return
    // The listeners of the page that was here before are gone.
    for (const handle of handles) if (handle.page === page) handle.remove()
    shell.onPageStart?.(() => page.reload())
  })
  await context.exposeBinding(
    'callShell',
    async ({ page }, group: Group, name: string, method: string, args: unknown[]) => {
      // Recorded before anything can fail, so rejected calls are listed too.
      shell.calls.push(`${name}.${method}`)
      const revive = (arg: unknown) => {
        // The bytes travel over a socket of their own and may arrive before or after this call.
        // `take` waits for them if needed.
        if (isBytesRef(arg)) return parcels.take(arg)
        if (!isCallbackRef(arg)) return arg
        return (...values: unknown[]) =>
          page.evaluate((call) => shellCallbacks[call.shellCallback]!(...call.values), {
            ...arg,
            values,
          })
      }
      let result: unknown
      try {
        if (shell.rejecting.has(name)) throw new Error(`${name} does not work`)
        // The method is called without its object, so the methods of a bridge must not rely on
        // `this`.
        const run = Reflect.get(shell[group][name]!, method) as Method
        result = await run(...(await Promise.all(args.map(revive))))
      } catch (error) {
        const { message, code } = error as Error & { code?: unknown }
        return { shellError: { message, code } } satisfies ErrorRef
      }
      if (result instanceof Uint8Array) return parcels.offer(result)
      if (isHandle(result)) {
        // Handles are never taken out of the array, so their numbers stay valid. Each later load
        // of the page calls `remove` again, which must therefore do no harm when repeated.
        const shellHandle = handles.push({ page, remove: () => result.remove() }) - 1
        return { shellHandle } satisfies HandleRef
      }
      if (typeof result !== 'string') return result
      // Only a result that is itself a string is rewritten, and only at the first match. An
      // address inside an object stays as it is.
      return result.replace(shell.url, new URL(SHELL_PATH, page.url()).href)
    },
  )
  // `Object.keys` sees only an object's own properties. Methods on the prototype of a class, or
  // added after this point, get no proxy.
  const methodsOf = (group: Group): PageSetup['methods'][Group] =>
    Object.entries(shell[group]).map(([name, bridge]) => [name, Object.keys(bridge)])
  await context.addInitScript(setUpPage, {
    platform: shell.platform,
    shellPath: SHELL_PATH,
    bytesPath: BYTES_PATH,
    bytesKeyLength: BYTES_KEY_LENGTH,
    bytesSocket: parcels.socketUrl,
    pickedPaths,
    methods: { globals: methodsOf('globals'), plugins: methodsOf('plugins') },
  })
  if (shell.pictures) await context.addInitScript(followWithPictures, { way: shell.pictures })
}

/** Lets a browser context reach the shell's server under its own origin. */
export const routeShellFiles = (context: BrowserContext, shell: Pick<Shell, 'url'>) =>
  routeTo(context, SHELL_PATH, shell.url)

/**
 * The `*` matches a single path segment, so slashes in the rest must be encoded. For
 * `/shell-bytes/ab`, the server is asked for its URL followed by `ab`, without any query.
 */
const routeTo = (context: BrowserContext, path: string, server: string) =>
  context.route(`**${path}*`, (route) =>
    route.continue({ url: server + new URL(route.request().url()).pathname.slice(path.length) }),
  )

/**
 * Any result with a `remove` field counts as a handle, and its other fields do not reach the page.
 */
const isHandle = (value: unknown): value is { remove(): unknown } =>
  typeof value === 'object' && value !== null && 'remove' in value

const isBytesRef = (value: unknown): value is BytesRef =>
  typeof value === 'object' && value !== null && 'shellBytes' in value

const isCallbackRef = (value: unknown): value is CallbackRef =>
  typeof value === 'object' && value !== null && 'shellCallback' in value

/** Runs in the page, so it can use nothing else from this module. */
function setUpPage(setup: PageSetup): void {
  const { platform, shellPath, pickedPaths, methods } = setup
  globalThis.shellCallbacks = []
  let socket: Promise<WebSocket> | undefined

  async function sendBytes(bytes: Uint8Array<ArrayBuffer>): Promise<BytesRef> {
    // The promise is stored before the socket is open, so calls that send bytes at the same time
    // share one socket.
    socket ??= new Promise((resolve, reject) => {
      const opening = new WebSocket(setup.bytesSocket)
      opening.onopen = () => resolve(opening)
      opening.onerror = reject
    })
    // Must fit into `bytesKeyLength` characters, because the receiver cuts there and trims the
    // padding: `0.25` travels with 20 blanks after it. All pages of the context share the
    // receiver's map, so a counter in each page would clash.
    const shellBytes = `${Math.random()}`
    const message = new Blob([shellBytes.padEnd(setup.bytesKeyLength), bytes])
    ;(await socket).send(message)
    return { shellBytes }
  }

  async function fetchBytes({ shellBytes }: BytesRef): Promise<Uint8Array> {
    // A key works once, because the server forgets the bytes after its answer.
    const response = await fetch(setup.bytesPath + shellBytes)
    return new Uint8Array(await response.arrayBuffer())
  }

  // Looks only at whole arguments: bytes or functions inside an object are not replaced.
  const toWire = (arg: unknown) => {
    if (arg instanceof Uint8Array) return sendBytes(arg as Uint8Array<ArrayBuffer>)
    return typeof arg === 'function'
      ? { shellCallback: shellCallbacks.push(arg as Method) - 1 }
      : arg
  }

  function proxies(group: Group): Record<string, object> {
    async function call(name: string, method: string, args: unknown[]): Promise<unknown> {
      const wired = await Promise.all(args.map(toWire))
      const result = await callShell(group, name, method, wired)
      if (typeof result !== 'object' || !result) return result
      if ('shellError' in result) {
        // The rest holds only `code`, which `Object.assign` puts back on the new error.
        const { message, ...code } = result.shellError as ErrorRef['shellError']
        throw Object.assign(new Error(message), code)
      }
      if ('shellBytes' in result) return fetchBytes(result as BytesRef)
      if (!('shellHandle' in result)) return result
      const handle = Number(result.shellHandle)
      return { remove: () => removeShellListener(handle) }
    }
    const proxy = (name: string, method: string) => [
      method,
      (...args: unknown[]) => {
        const answer = call(name, method, args)
        // These return a function at once, which ends the subscription.
        if (!/^on[A-Z]/.test(method)) return answer
        // Keeps a failed subscription from becoming an unhandled rejection. The returned function
        // waits for the answer, so it also works when it is called before the handle has come.
        answer.catch(() => {})
        return () => answer.then((handle) => (handle as { remove(): unknown }).remove())
      },
    ]
    return Object.fromEntries(
      methods[group].map(([name, names]) => [
        name,
        Object.fromEntries(names.map((method) => proxy(name, method))),
      ]),
    )
  }

  /** A real shell has a decoder of its own. This one borrows the browser's. */
  async function grabPoster(url: string): Promise<PlatformPosterFrame> {
    // `crossOrigin` is assigned before `src`, so that it applies to the load. Without it, a video
    // from another origin would taint the canvas and `toDataURL` would throw.
    const video = Object.assign(document.createElement('video'), { crossOrigin: '', src: url })
    const isDecoded = await new Promise((done) => {
      // Setting the time starts a seek, and `onseeked` then reports the frame. A video of 30
      // seconds gives the frame at 3 seconds.
      video.onloadedmetadata = () => (video.currentTime = video.duration / 10 || 0)
      // The width is 0 if the file has no picture, such as a sound file.
      video.onseeked = () => done(video.videoWidth > 0)
      video.onerror = () => done(false)
    })
    if (!isDecoded) return { ok: false, why: 'undecodable' }
    const size = { width: video.videoWidth, height: video.videoHeight }
    const canvas = Object.assign(document.createElement('canvas'), size)
    canvas.getContext('2d')!.drawImage(video, 0, 0)
    const jpeg = canvas.toDataURL('image/jpeg').split(',')[1]!
    return { ok: true, jpeg, ...size, durationMs: Math.round(video.duration * 1000) }
  }

  /** Sends the events of a native player to the page's listeners, which come and go. */
  function addPlayerEvents(player: Record<string, Method>): void {
    const listeners = new Set<Method>()
    let isListening = false
    const onEvent = (listener: Method) => {
      listeners.add(listener)
      // The first listener subscribes to the shell, once for all that follow. That subscription
      // stays when the listeners go.
      if (!isListening)
        void player.listen!((event: unknown) => listeners.forEach((it) => it(event)))
      isListening = true
      return () => listeners.delete(listener)
    }
    Object.assign(player, {
      onEvent,
      addListener: async (kind: string, listener: Method) => ({
        remove: onEvent(
          (event) => Reflect.get(event as object, 'kind') === kind && listener(event),
        ),
      }),
    })
  }

  // Sent before the page can register a listener, because it removes those that the shell holds
  // for this page.
  void startInShell()
  const plugins = proxies('plugins')
  const globals = proxies('globals')
  const player = plugins.KivVideo ?? globals.kivVideo
  // Changes the player in place, so this has to come before the copies of it below, which would
  // otherwise lack these methods.
  if (player) addPlayerEvents(player as Record<string, Method>)
  Object.assign(globalThis, globals, {
    kivShell: {
      platform,
      plugin: (name: string) => plugins[name],
      // Encoding makes the path one segment, as the route needs: `/tmp/a b.mp4` becomes
      // `/shell/%2Ftmp%2Fa%20b.mp4`.
      fileUrl: (path: string) => `${shellPath}${encodeURIComponent(path)}`,
    },
  })
  // `kivShell.plugin` looks a plugin up when it is called, so it finds this replacement. Without a
  // player, the spread adds nothing and `poster` still works.
  if (platform !== 'desktop')
    plugins.KivVideo = { ...player, poster: ({ url }: { url: string }) => grabPoster(url) }
  else
    Object.assign(globalThis, {
      kivFiles: { pathFor: ({ name }: File) => pickedPaths[name] },
      kivVideo: {
        ...player,
        available: true,
        poster(file: Blob) {
          // The URL keeps the file's data alive until it is revoked, so that happens whether or
          // not the frame could be decoded.
          const url = URL.createObjectURL(file)
          return grabPoster(url).finally(() => URL.revokeObjectURL(url))
        },
      },
    })
}
