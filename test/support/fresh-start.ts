import { afterAll, vi } from 'vitest'

// Test files that share a process still start with fresh modules, and without another file's fakes.
vi.useRealTimers()
vi.unstubAllGlobals()
vi.resetModules()

// An import that ran on while the next file started could make Vitest register that file's `vi.mock` calls twice. The
// test and the code under test would then get different fakes.
afterAll(() => vi.dynamicImportSettled())
