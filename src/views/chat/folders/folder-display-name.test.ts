/*
 * Checks that an icon holding a web address is not shown as text, and that the name's initial
 * replaces it where the icon stands alone.
 */
import { expect, test } from 'vitest'
import { poolEmoji, poolIconOrInitial } from './folder-display-name'

test.each([
  ['🍵', '🍵', '🍵'],
  ['https://pool.example/icon.png', '', 'T'],
  [undefined, '', 'T'],
])('a pool with the icon %s shows "%s" beside its name, and "%s" alone', (icon, beside, alone) => {
  const pool = { name: 'tea', ...(icon && { icon }) }
  expect([poolEmoji(pool), poolIconOrInitial(pool)]).toEqual([beside, alone])
})
