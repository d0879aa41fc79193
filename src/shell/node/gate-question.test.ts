/*
 * Checks which ways out a closed gate offers and which typed values become an answer. Both tables
 * run pure calls on a state built by hand.
 */
import { expect, it } from 'vitest'
import type { NodeGateState } from '@/client/node/session/gate'
import { gateAnswer, gateQuestion } from './gate-question'

const locked: NodeGateState = { kind: 'locked', pin: true, pinClosed: false }

it.each<[string, NodeGateState, object]>([
  ['a locked node', locked, { hasPin: true, hasPassword: true, canStartOver: true }],
  [
    'a closed PIN',
    { ...locked, pinClosed: true },
    { hint: 'node_gate.hint.sealed', hasPin: false },
  ],
  [
    'a sealed node without a method',
    { kind: 'sealed', methods: [] },
    { hint: 'node_gate.hint.sealed_no_methods', hasPassword: false, canStartOver: true },
  ],
  ['a missing password', { kind: 'needs-password' }, { hasPassword: true, canStartOver: false }],
])('offers what can help with %s', (_, state, question) => {
  expect(gateQuestion(state)).toMatchObject(question)
})

// What counts as an answer depends on the gate: one character is enough to unlock with a password,
// but a new one has a minimum length. Four 🍵 take up eight UTF-16 units and are still refused, so
// a plain `length` check would wrongly let them through.
it.each<[NodeGateState['kind'], { pin: string } | { password: string }, string | undefined]>([
  ['locked', { pin: '123' }, undefined],
  ['locked', { pin: '12a4' }, undefined],
  ['locked', { pin: '1234' }, 'pin'],
  ['locked', { password: '' }, undefined],
  ['locked', { password: 'x' }, 'password'],
  ['needs-password', { password: 'seven77' }, undefined],
  ['needs-password', { password: '🍵'.repeat(4) }, undefined],
  ['needs-password', { password: '🍵'.repeat(8) }, 'set-password'],
])('at a gate that is "%s", takes %j as %s', (kind, typed, answer) => {
  expect(gateAnswer({ ...locked, kind } as NodeGateState, typed)?.kind).toBe(answer)
})
