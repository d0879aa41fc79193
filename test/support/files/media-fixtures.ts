import { readFileSync } from 'node:fs'

/** Returns the bytes of a file in test/fixtures/media/. */
export const mediaFixture = (name: string): Uint8Array<ArrayBuffer> =>
  new Uint8Array(readFileSync(new URL(`../../fixtures/media/${name}`, import.meta.url)))
