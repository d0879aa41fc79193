/*
 * Plays songs and recordings in the page itself and through a player that belongs to a shell. The
 * helpers send the sounds through the engine inside the page, and the tests then press the buttons
 * a user would. With a shell, the player runs in a browser of its own, and the tests read its
 * record and state, send it commands and set its faults. Playback runs in real time, so positions
 * are polled and compared with bounds, not with exact seconds.
 */
import { chromium } from 'playwright'
import { expect, onTestFinished } from 'vitest'
import { startDesktopShell } from '@dev/shell/desktop'
import { installShell } from '@dev/shell/install'
import { startPhoneShell } from '@dev/shell/phone'
import { type ShellPlayerStandIn, startShellPlayer, withPlayer } from '@dev/shell/player'
import type { Shell } from '@dev/shell/types'
import { chromiumOptions } from '../../scripts/setup.mjs'
import { mediaFixture } from '../support/files/media-fixtures'
import { until } from '../support/until'
import { addDevice, readUser } from './support/add-device'
import { DESKTOP, PHONE, test, type Visitor } from './support/screens'

/**
 * A plain array of numbers can be handed to the page as an argument, where the helpers turn it
 * into bytes again.
 */
const TUNE = [...mediaFixture('tune.opus')]

/** Sends one message with a song of 20 seconds for each name. */
const sendSongs = (sender: Visitor, ...names: string[]) =>
  sender.withEngine(
    async ({ chat, songs, bytes }) => {
      // The ids keep the order of the names in one message, so 'first.opus' comes before
      // 'second.opus' when a test presses Next.
      const ids: string[] = []
      for (const name of songs) {
        const file = new File([new Uint8Array(bytes)], name, { type: 'audio/ogg' })
        ids.push(await engine.service.fileService!.sendFile(chat, file))
      }
      await engine.service.sendMessageWithFiles('Songs', ids, chat)
      // Only this tab receives the acks, so wait for them before it closes.
      while (await engine.db.messagesView.filter(({ status }) => status === 'pending').count())
        await new Promise((resolve) => setTimeout(resolve, 50))
    },
    { songs: names, bytes: TUNE },
  )

/** Sends a message with a recording of 20 seconds for each name. */
const sendVoiceMessages = (sender: Visitor, ...names: string[]) =>
  sender.withEngine(
    async ({ chat, recordings, bytes }) => {
      for (const name of recordings) {
        const file = new File([new Uint8Array(bytes)], name, { type: 'audio/webm' })
        // This data is what makes the file a recording and not a song. Its duration matches the 20
        // seconds of the tune.
        const voice = { dur: 20, wf: [1, 2, 3] }
        const id = await engine.service.fileService!.sendFile(chat, file, { voice })
        await engine.service.sendMessageWithFiles('', [id], chat)
      }
    },
    { recordings: names, bytes: TUNE },
  )

/** Puts a user's app into a shell that has a player of its own, and sends two songs there. */
async function shareSongsInShell(person: Visitor, shell: Shell): Promise<ShellPlayerStandIn> {
  // The player gets a browser apart from the user's, so it can outlive a reload of the app's page.
  const browser = await chromium.launch(chromiumOptions())
  onTestFinished(async () => {
    // The player's browser goes first, since the player was started with the shell and may still
    // use it.
    await browser.close()
    await shell.close()
  })
  const player = await startShellPlayer(browser, shell)
  // The shell has to be in place before the first page load below.
  await installShell(person.context, withPlayer(shell, player))
  await person.page.goto('/')
  await person.createIdentity()
  await person.createChat('Tea')
  await sendSongs(person, 'first.opus', 'second.opus')
  return player
}

const card = (person: Visitor, name: string) => person.see('file-message').filter({ hasText: name })

/** Returns the seconds that the open card of a song shows. */
const shownSeconds = async (person: Visitor) =>
  Number((await person.see('audio-time').innerText()).split(':')[1])

test("a song goes on where it was paused, after a reload and on the account's other device", async ({
  visitor,
}) => {
  const [phone, laptop] = await Promise.all([visitor('Anna', DESKTOP), visitor('Laptop', DESKTOP)])
  await phone.page.goto('/')
  await phone.createIdentity()
  await phone.createChat('Tea')
  await sendSongs(phone, 'tune.opus')
  // The account needs its sync chat before a second device is added, as the paused position has to
  // reach that device.
  await until(async () => expect((await readUser(phone.account)).syncChatId).toContain(':sync:'))

  await card(phone, 'tune.opus').getByTestId('audio-play').click()
  await phone.see('mini-player-toggle').waitFor()
  // Starting the song shows its controls in the message. The floating player must not cover them.
  await until(async () => {
    const player = (await phone.see('mini-player').boundingBox())!
    const song = (await card(phone, 'tune.opus').boundingBox())!
    expect(player.x + player.width).toBeLessThan(song.x)
  })
  await until(async () => expect(await shownSeconds(phone)).toBeGreaterThanOrEqual(7))
  await phone.see('mini-player-toggle').click()

  // The laptop joins only after the pause, so it can know the position only from the account.
  await addDevice(phone.account, laptop.page)
  await laptop.page.locator('[data-testid^=chat-row-]').filter({ hasText: 'Tea' }).click()
  for (const device of [phone, laptop]) {
    if (device === phone) await phone.page.reload()
    // This mark shows that the saved position has reached the page. Pressing play earlier could
    // start the song from the beginning.
    await card(device, 'tune.opus').getByTestId('audio-listened').waitFor()
    await card(device, 'tune.opus').getByTestId('audio-play').click()
    await until(async () => expect(await shownSeconds(device)).toBeGreaterThanOrEqual(7))
    // The song was paused at about 7 of its 20 seconds. The upper bound rules out a position that
    // ran on in the meantime.
    expect(await shownSeconds(device)).toBeLessThan(14)
    // The phone pauses again before the laptop has its turn, so that its song doesn't keep moving.
    await device.see('mini-player-toggle').click()
    expect(device.complaints).toEqual([])
  }
})

test('sounds go on while the user is in another chat, until their own is deleted', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Work')
  await anna.createChat('Tea')
  await sendSongs(anna, 'first.opus', 'second.opus')
  await sendVoiceMessages(anna, 'one.webm', 'two.webm', 'voice_20270103141555.webm')
  // The title alone would also fit a paused sound. The button says 'Pause' only while something
  // plays.
  const isPlaying = async (name: string) => {
    await anna.see('mini-player-title').getByText(name).waitFor()
    await expect.poll(() => anna.see('mini-player-toggle').getAttribute('aria-label')).toBe('Pause')
  }

  // Locators search only when used, so these can be made before the right chat is open.
  const starts = [
    [card(anna, 'first.opus').getByTestId('audio-play'), 'first.opus', 'second.opus'],
    [anna.see('voice-toggle').first(), 'one.webm', 'two.webm'],
  ] as const
  for (const [button, first, second] of starts) {
    await anna.choose('Tea')
    await button.click()
    await isPlaying(first)
    // Next is pressed from the other chat, so the queue can't depend on the messages on screen.
    await anna.choose('Work')
    await anna.see('mini-player-next').click()
    await isPlaying(second)
  }
  // After the loop 'two.webm' is playing, and the third recording follows. Its generated file name
  // isn't shown; the title says 'Voice message' and names the sender.
  await anna.see('mini-player-next').click()
  await isPlaying('Voice message')
  expect(await anna.see('mini-player-title').innerText()).toContain('Anna')

  await anna.choose('Tea')
  // The chat goes together with the recording that is playing, which must silence the player.
  await anna.withEngine(({ chat }) => engine.service.purgeChat(chat), {})
  const isSilent = () => navigator.mediaSession.playbackState === 'none'
  await expect.poll(() => anna.page.evaluate(isSilent)).toBe(true)
  expect(anna.complaints).toEqual([])
})

test("the desktop shell's player plays songs, and the page steps in when it refuses", async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  const player = await shareSongsInShell(anna, await startDesktopShell())
  const play = (name: string) => card(anna, name).getByTestId('audio-play').click()

  await play('first.opus')
  const title = (expected: string) =>
    until(() => expect(player.record.widget).toMatchObject({ title: expected, playing: true }))
  await title('first.opus')
  // The command takes milliseconds and the state gives seconds, so 12,000 becomes 12.
  await player.command('seek', 12_000)
  await until(async () => expect((await player.state()).seconds).toBeGreaterThanOrEqual(12))
  await player.command('next')
  await title('second.opus')
  // Next left the first song at 12 seconds or later, and playing it again has to resume there.
  await play('first.opus')
  await until(async () => expect((await player.state()).seconds).toBeGreaterThanOrEqual(12))
  expect(player.record.volume).toBe(100)
  await anna.page.reload()
  // The player lives outside the page, so a reload doesn't stop it by itself. The app has to stop
  // it and take the widget away.
  await until(async () => expect((await player.state()).isPlaying).toBe(false))
  await until(() => expect(player.record.widget).toBeFalsy())

  player.faults.isDeaf = true
  await play('second.opus')
  await title('second.opus')
  // The widget shows the song as playing while the shell's player stands still, so the sound comes
  // from the page.
  expect((await player.state()).isPlaying).toBe(false)
})

test("the phone shell's song can be controlled from the chat list", async ({ visitor }) => {
  const anna = await visitor('Anna', PHONE)
  const player = await shareSongsInShell(anna, await startPhoneShell({ hasStreams: true }))
  const plays = (title: string, playing: boolean) =>
    until(() => expect(player.record.widget).toMatchObject({ title, playing }))

  await card(anna, 'first.opus').getByTestId('audio-play').click()
  await plays('first.opus', true)
  await anna.see('chat-back').click()
  // The chat is closed by now, so Next has to work from the list alone.
  await anna.see('mini-player-next').click()
  await plays('second.opus', true)
  // Neither the settings nor the contacts have a place for the player, so it floats over them.
  await anna.see('sidebar-tab-settings').click()
  await anna.see('mini-player-toggle').click()
  await plays('second.opus', false)
  // The last row can be scrolled out from under the player.
  await anna.see('settings-nav-service').click({ trial: true })
  expect(anna.complaints).toEqual([])
})
