import { existsSync } from 'node:fs'
import { cp, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { ENGINE_PATH } from '@test/e2e/support/build'
import type { AccountSize } from './grow-account'
import { caughtUp, countWork } from './page-work'
import { Stage } from './stage'

/** The name of the account's owner, by which the relay also knows the page. */
export const OWNER = 'Anna'

/** The ports that a stored account belongs to, because its databases and pools name them. */
interface Ports {
  page: number
  relay: number
}

/** A stage on which an account of two years can be opened again and again. */
export interface OldAccount {
  stage: Stage
  /** Opens a blank page whose profile holds the account as it was stored. */
  open: () => Promise<Page>
}

/**
 * Returns an account of the given size. Growing one takes minutes, nearly all of them in the
 * database, so it is kept in `node_modules/.cache` for later runs. Delete it there to get a new one.
 */
export async function oldAccount(size: AccountSize): Promise<OldAccount> {
  const folder = join(
    process.cwd(),
    `node_modules/.cache/old-account-${size.chats}-${size.messages}`,
  )
  const profile = join(folder, 'profile')
  const portFile = join(folder, 'ports.json')
  const isStored = existsSync(folder)
  const ports: Partial<Ports> = isStored ? JSON.parse(await readFile(portFile, 'utf8')) : {}
  const stage = await Stage.start(ports.relay ? { port: ports.relay } : {}, ports.page)
  if (!isStored) {
    const grown = `${folder}-growing`
    await rm(grown, { recursive: true, force: true })
    await mkdir(grown, { recursive: true })
    await cp(await grow(stage, size), join(grown, 'profile'), { recursive: true })
    const used: Ports = { page: portOf(stage.server.url), relay: portOf(stage.relay.url) }
    await writeFile(join(grown, 'ports.json'), JSON.stringify(used))
    await rename(grown, folder)
  }
  return { stage, open: () => stage.newProfile(OWNER, { copyOf: profile }) }
}

const portOf = (url: string): number => Number(new URL(url).port)

/** Creates an identity in the app, grows its account, and returns the closed profile's folder. */
async function grow(stage: Stage, size: AccountSize): Promise<string> {
  console.log(`Growing an account of ${size.chats} chats and ${size.messages} messages`)
  const page = await stage.newProfile(OWNER)
  await page.goto('/')
  await page.getByTestId('avatar-name-input').fill(OWNER)
  await page.getByTestId('join-chat-button').click()
  await page.getByTestId('welcome-card').waitFor({ state: 'detached' })
  await stage.quiet(5000)
  await page.goto(ENGINE_PATH)
  await page.waitForFunction(() => 'engine' in globalThis)
  await page.evaluate(
    async ([name, wanted]) => {
      await engine.start(name)
      await engine.grow(wanted)
    },
    [OWNER, size] as const,
  )
  // The first start creates the account's storage chat and completes the owner's seats.
  await page.addInitScript(countWork)
  await page.goto('/')
  await caughtUp(page, 0)
  return stage.close(page)
}
