import { vi } from 'vitest'

// Test files that share a process still start with fresh modules, and without another file's fakes.
vi.useRealTimers()
vi.unstubAllGlobals()
vi.resetModules()
