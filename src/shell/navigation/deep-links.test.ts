/*
 * Runs `deepLinkRoute` over a table of addresses: web links of any host keep path, query and
 * fragment, and unusable addresses give undefined.
 */
import { expect, it } from 'vitest'
import { deepLinkRoute } from './deep-links'

it.each([
  ['HTTPS://any.example/join/a:b?key=1#x', '/join/a:b?key=1#x'],
  ['kiv://join/a?key=1', '/join/a?key=1'],
  ['kiv:join/a', '/join/a'],
  ['kiv:', undefined],
  ['kiv://', undefined],
  ['https://', undefined],
  ['mailto:anna@tea.example', undefined],
  ['/join/a', undefined],
])('%s opens %s', (address, route) => expect(deepLinkRoute(address)).toBe(route))
