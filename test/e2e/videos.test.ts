/*
 * Plays films that carry attached subtitles and sounds, first in the page's own video element and
 * then through the player of a desktop or phone shell. `sendFilms` fills a chat through the
 * engine, while `open` and `pick` work the viewer as a user would. In the shell tests the player
 * runs in a second browser: the tests read its `record`, `state()` and `tracks()` to see what the
 * app asked of it, and set its `faults` to make it misbehave.
 */
import { chromium } from 'playwright'
import { expect, onTestFinished } from 'vitest'
import { startDesktopShell } from '@dev/shell/desktop'
import { installShell } from '@dev/shell/install'
import { startPhoneShell } from '@dev/shell/phone'
import { type PictureWay, startShellPlayer, withPlayer } from '@dev/shell/player'
import { chromiumOptions } from '../../scripts/setup.mjs'
import { mediaFixture } from '../support/files/media-fixtures'
import { until } from '../support/until'
import { DESKTOP, PHONE, setUpTwoUserChat, test, type Visitor } from './support/screens'

/**
 * The content is an array of plain numbers because it is passed into the page as an argument of
 * `evaluate`; `sendFilms` builds a `File` from it there.
 */
interface Part {
  kind: 'subtitles' | 'audio'
  lang: string
  name: string
  type: string
  bytes: number[]
}

/** "Чай" in windows-1251, as a SubRip cue of the first ten seconds. */
const RUSSIAN_CUE = [
  ...Buffer.from('1\r\n00:00:00,000 --> 00:00:10,000\r\n\xd7\xe0\xe9\r\n', 'latin1'),
]
const ENGLISH_CUE = [...Buffer.from('WEBVTT\n\n00:00.000 --> 00:10.000\nTea\n')]

/**
 * The parts differ on purpose in form: `rus` has three letters where the others have two, and the
 * SubRip file has no type. The menus must still offer them as Russian and Spanish.
 */
const PARTS: Part[] = [
  { kind: 'subtitles', lang: 'en', name: 'en.vtt', type: 'text/vtt', bytes: ENGLISH_CUE },
  { kind: 'subtitles', lang: 'rus', name: 'ru.srt', type: '', bytes: RUSSIAN_CUE },
  {
    kind: 'audio',
    lang: 'es',
    name: 'es.opus',
    type: 'audio/ogg',
    bytes: [...mediaFixture('tune.opus')],
  },
]

/** Sends a film of 20 seconds with its parts, once for each name. */
const sendFilms = (sender: Visitor, names: string[]) =>
  sender.withEngine(
    async ({ chat, films, bytes, parts }) => {
      const files = engine.service.fileService!
      const fileOf = (content: number[], name: string, type: string) =>
        new File([new Uint8Array(content)], name, { type })
      for (const name of films) {
        // `sendFile` gives the id that both the parts and the message refer to. The parts are
        // attached before the message that shows the film is sent.
        const id = await files.sendFile(chat, fileOf(bytes, name, 'video/mp4'))
        for (const part of parts)
          await files.attachPart(chat, id, fileOf(part.bytes, part.name, part.type), part)
        await engine.service.sendMessageWithFiles(name, [id], chat)
      }
      while (await engine.db.messagesView.filter(({ status }) => status === 'pending').count())
        await new Promise((resolve) => setTimeout(resolve, 50))
    },
    { films: names, bytes: [...mediaFixture('two-sounds.mp4')], parts: PARTS },
  )

const open = ({ page }: Visitor, name: string) =>
  page.getByRole('button', { name, exact: true }).press('Enter')

/** Picks from a menu of the viewer. */
async function pick(person: Visitor, button: string, item: string): Promise<void> {
  await person.see(`lightbox-${button}`).click()
  // The choices appear either in the app's own menu or in an action sheet, so both are matched.
  // `hasText` accepts any part of the text in any case, and the click fails if two entries fit, so
  // `item` must be unambiguous.
  await person.page
    .locator('[data-testid=pick-menu-item], .action-sheet-button')
    .filter({ hasText: item })
    .click()
}

test('shows subtitles and plays a dub in the languages that the user prefers', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await sendFilms(anna, ['first.mp4', 'second.mp4'])
  const film = boris.see('lightbox-video')
  const cue = () =>
    film.evaluate((video: HTMLVideoElement) => {
      // Without a track, with a disabled one or between cues this gives undefined, which lets
      // `expect.poll` try again instead of throwing.
      const [shown] = video.textTracks[0]?.activeCues ?? []
      return shown instanceof VTTCue ? shown.text : undefined
    })
  const sound = () =>
    film.evaluate((video: HTMLVideoElement) => {
      const dub = document.querySelector<HTMLAudioElement>('[data-testid=lightbox-dub]')
      // Without a dub element this is null, which the check for the original audio relies on. With
      // one, a gap of up to 0.25 seconds counts as in step: 5.0 and 5.2 pass, 5.0 and 5.3 do not.
      const isInStep = dub && Math.abs(dub.currentTime - video.currentTime) <= 0.25
      return { isMuted: video.muted, isPlaying: !video.paused, isInStep }
    })
  const isDubbed = () =>
    until(async () =>
      expect(await sound()).toEqual({ isMuted: true, isPlaying: true, isInStep: true }),
    )

  await open(boris, 'first.mp4')
  await film.waitFor()
  await boris.see('lightbox-subtitles-button').click()
  await boris.see('pick-menu').waitFor()
  // Escape must close the menu alone: the next step uses a button of the viewer, which has to be
  // still open.
  await boris.page.keyboard.press('Escape')
  await boris.see('pick-menu').waitFor({ state: 'detached' })
  await pick(boris, 'subtitles-button', 'Russian')
  // Read as Latin-1, the three bytes would show as `×àé`, so this also proves that the encoding
  // was recognised.
  await expect.poll(cue).toBe('Чай')
  await pick(boris, 'audio-track-button', 'Spanish')
  await isDubbed()
  // The seek and the new speed below are set on the video only; the dub has to follow by itself.
  await film.evaluate((video: HTMLVideoElement) => (video.currentTime = 5))
  await isDubbed()
  await film.evaluate((video: HTMLVideoElement) => (video.playbackRate = 1.5))
  await isDubbed()
  await pick(boris, 'audio-track-button', 'Original audio')
  await until(async () => expect(await sound()).toMatchObject({ isMuted: false, isInStep: null }))
  await pick(boris, 'audio-track-button', 'Spanish')

  await boris.page.reload()
  // Nothing was ever picked for this film, so Russian and Spanish must come from the choices made
  // in the first one, kept across the reload.
  await open(boris, 'second.mp4')
  await expect.poll(cue).toBe('Чай')
  await isDubbed()
  await pick(boris, 'subtitles-button', 'Turn subtitles off')
  await boris.see('lightbox-subtitles').waitFor({ state: 'detached' })
  expect(boris.complaints).toEqual([])
})

/** Puts a user's app into a shell that plays videos. It takes effect when their page loads. */
async function installPlayer(anna: Visitor, isPhone: boolean, pictures: PictureWay) {
  // `args` is taken out so that the extra flag joins the usual ones instead of replacing them. The
  // flag enables `audioTracks` on media elements, which Chromium leaves off by default.
  const { args, ...options } = chromiumOptions()
  const browser = await chromium.launch({
    ...options,
    args: [...args, '--enable-blink-features=AudioVideoTracks'],
  })
  const shell = await (isPhone ? startPhoneShell({ hasStreams: true }) : startDesktopShell())
  // Registered before the player starts, so that the browser and the shell are closed even if a
  // later step throws.
  onTestFinished(async () => {
    await browser.close()
    await shell.close()
  })
  const player = await startShellPlayer(browser, shell)
  await installShell(anna.context, withPlayer(shell, player, pictures))
  return player
}

/** Opens a chat with two films inside such a shell. */
async function enterShell(
  visitor: (name: string, device: typeof PHONE) => Promise<Visitor>,
  isPhone: boolean,
  pictures: PictureWay,
) {
  const anna = await visitor('Anna', isPhone ? PHONE : DESKTOP)
  // This comes before the first `goto`, so the app finds the shell at once. The call test installs
  // it later and has to reload.
  const player = await installPlayer(anna, isPhone, pictures)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await sendFilms(anna, ['first.mp4', 'second.mp4'])
  return { anna, player }
}

test("plays a video in the desktop shell's player, with its own and attached sounds", async ({
  visitor,
}) => {
  const { anna, player } = await enterShell(visitor, false, 'frames')
  const seconds = async () => (await player.state()).seconds
  await open(anna, 'first.mp4')
  await anna.see('lightbox-shell-bar').waitFor()
  await until(() =>
    expect(player.record.widget).toMatchObject({ title: 'first.mp4', playing: true }),
  )
  await anna.see('lightbox-shell-notice').waitFor({ state: 'detached' })
  // A canvas that nothing was drawn on has another size.
  await expect.poll(() => anna.see('lightbox-shell-canvas').getAttribute('width')).toBe('320')

  player.faults.staleReports = 4
  // The film lasts 20 seconds and 500 gives 0:10, so the slider counts thousandths of the length.
  // The time is read once, without a retry: it must follow the slider at once, whatever the player
  // reports.
  await anna.see('lightbox-shell-scrub').fill('500')
  expect(await anna.see('lightbox-shell-time').innerText()).toBe('0:10')
  await until(async () => expect(await seconds()).toBeGreaterThanOrEqual(10))
  await pick(anna, 'shell-speed', '1.5×')
  await until(async () => expect((await player.state()).playbackRate).toBe(1.5))
  await player.command('pause')
  await until(async () => expect((await player.state()).isPlaying).toBe(false))

  // The film's own sounds come first and the attached one last, so Russian is 1 and Spanish 2;
  // with nothing selected this is -1. The menu puts `Original audio` in front, which moves each of
  // them one place down.
  const selected = async () => (await player.tracks()).audio.findIndex(({ selected: is }) => is)
  await pick(anna, 'audio-track-button', 'Russian')
  await expect.poll(selected).toBe(1)
  await pick(anna, 'audio-track-button', 'Spanish')
  await expect.poll(selected).toBe(2)
  await anna.see('lightbox-audio-track-button').click()
  await until(async () =>
    expect(await anna.see('pick-menu-item').allInnerTexts()).toEqual([
      'Original audio',
      'English',
      'Russian',
      'Spanish',
    ]),
  )
  // The first Escape closes the menu that was opened to read its entries, the second one the
  // viewer.
  await anna.page.keyboard.press('Escape')
  await anna.page.keyboard.press('Escape')
  await anna.see('image-lightbox').waitFor({ state: 'detached' })
  expect((await player.state()).isPlaying).toBe(false)

  // The choice is remembered for the file, and the address is renewed once it has expired.
  player.faults.expiresAt = 14
  await open(anna, 'first.mp4')
  const { url } = player.record
  await expect.poll(selected).toBe(2)
  // Second 15 lies past the expiry set above, so by then the address must have been replaced.
  await until(async () => expect(await seconds()).toBeGreaterThanOrEqual(15))
  expect(player.record.url).not.toBe(url)

  // With this fault the next film must end up in `lightbox-video`, the page's own element, and
  // without any logged error.
  player.faults.isDeaf = true
  await anna.page.keyboard.press('ArrowRight')
  await anna.see('lightbox-play').click()
  await anna.see('lightbox-video').waitFor()
  expect(anna.complaints).toEqual([])
})

test("shows the picture that a phone's shell draws behind the page", async ({ visitor }) => {
  const { anna, player } = await enterShell(visitor, true, 'surface')
  await open(anna, 'first.mp4')
  await anna.page.locator('.kiv-shell-video').waitFor()
  await anna.see('lightbox-zoom-in').click()
  // The page does not draw this picture and cannot scale it, so the zoom has to reach the player;
  // one step gives 1.25.
  await until(() => expect(player.record.zoom).toMatchObject({ scale: 1.25 }))
  await anna.see('lightbox-close').click()
  await anna.see('image-lightbox').waitFor({ state: 'detached' })
  expect(await anna.page.locator('.kiv-shell-video').count()).toBe(0)
})

test('a call can be answered over a film that a phone draws behind the page', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const player = await installPlayer(anna, true, 'surface')
  await anna.page.reload()
  await sendFilms(boris, ['first.mp4'])
  await open(anna, 'first.mp4')
  await anna.page.locator('.kiv-shell-video').waitFor()
  await boris.see('chat-call').click()
  await anna.see('call-overlay-accept').click()
  await boris.see('call-panel').getByText('Participants: 2').waitFor()
  // Nobody closes the viewer here: answering the call has to do it, and has to pause the film as
  // well.
  await anna.see('image-lightbox').waitFor({ state: 'detached' })
  expect((await player.state()).isPlaying).toBe(false)
})
