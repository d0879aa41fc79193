import { mergeConfig } from 'vite'
import app from '../../vite.config.ts'

/** Builds the page that offers the engine without screens. */
export default mergeConfig(app, {
  base: '/engine/',
  build: { manifest: false, rolldownOptions: { input: 'test/e2e/engine.html' } },
})
