import { mergeConfig } from 'vite'
import app from '../../vite.config.ts'

/** Builds the test page that runs the engine without a UI. */
export default mergeConfig(app, {
  base: '/engine/',
  build: { manifest: false, rolldownOptions: { input: 'test/e2e/engine.html' } },
})
