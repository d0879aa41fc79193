import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { BrowserContext } from 'playwright'
import { isSignedBy } from './decrypt-push'
import { PushBrowser } from './push-browser'

/**
 * Stands in for the push service of the browser's maker. Senders post encrypted messages to a
 * subscription's endpoint, and the service hands them to the page's own push worker.
 */
export class PushService {
  readonly #browsers: PushBrowser[] = []
  readonly #server = createServer((request, response) => {
    void this.#receive(request).then(
      (status) => response.writeHead(status).end(),
      () => response.writeHead(500).end(),
    )
  })

  static async start(): Promise<PushService> {
    const service = new PushService()
    await new Promise<void>((listening) => service.#server.listen(0, '127.0.0.1', listening))
    return service
  }

  stop(): void {
    this.#server.close()
    this.#server.closeAllConnections()
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`
  }

  /** Gives a browser profile a push manager of this service. Call it before the page is loaded. */
  async connect(context: BrowserContext): Promise<PushBrowser> {
    const browser = new PushBrowser(context, `${this.url}/${this.#browsers.length}`)
    this.#browsers.push(browser)
    await browser.install()
    return browser
  }

  async #receive(request: IncomingMessage): Promise<number> {
    const endpoint = this.url + request.url
    const browser = this.#browsers.find(({ subscription }) => subscription?.endpoint === endpoint)
    if (!browser?.subscription) return 410
    const { serverKey } = browser.subscription
    if (!isSignedBy(serverKey, request.headers.authorization ?? '', this.url)) return 403
    const parts: Buffer[] = []
    for await (const part of request) parts.push(part as Buffer)
    await browser.receive(Buffer.concat(parts))
    return 201
  }
}
