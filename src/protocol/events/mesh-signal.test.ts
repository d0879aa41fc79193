import { expect, test } from 'vitest'
import { readMeshSignal } from './mesh-signal'

const candidate = { candidate: 'candidate:1', sdpMid: '0', sdpMLineIndex: 0, usernameFragment: 'u' }

test.each([
  [
    { k: 'offer', sdp: 'v=0', extra: 1 },
    { k: 'offer', sdp: 'v=0' },
  ],
  [
    { k: 'candidate', c: candidate },
    { k: 'candidate', c: candidate },
  ],
  [
    { k: 'candidate', c: { candidate: 'candidate:1', sdpMid: 5, sdpMLineIndex: 0.5 } },
    {
      k: 'candidate',
      c: { ...candidate, sdpMid: null, sdpMLineIndex: null, usernameFragment: null },
    },
  ],
  [{ k: 'offer', sdp: {} }, undefined],
  [{ k: 'candidate', c: null }, undefined],
  [{ k: 'toString' }, undefined],
  [null, undefined],
])('reads %j', (value, signal) => {
  expect(readMeshSignal(value)).toEqual(signal)
})
