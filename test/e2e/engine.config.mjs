import { mergeConfig } from 'vite'
import app from '../../vite.config.ts'

/** Builds the pages that run the engine without a UI: that of the tests and the local node's. */
export default mergeConfig(app, {
  base: '/engine/',
  build: {
    manifest: false,
    rolldownOptions: {
      input: ['test/e2e/engine.html', 'dev/node/engine/page/engine.html'],
      // The pages share chunks, which would otherwise run before the test page has filled its ports.
      output: { strictExecutionOrder: true },
    },
  },
})
