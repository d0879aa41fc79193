import { readFileSync } from 'node:fs'

export const HEALTH_PATH = '/api/health'

const { version } = JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8'))

/**
 * Responds with the package's version, which the settings show as the backend version.
 * @param {import('node:http').ServerResponse} response
 */
export const answerHealth = (response) =>
  response
    .writeHead(200, { 'content-type': 'application/json', 'cache-control': 'no-store' })
    .end(JSON.stringify({ version }))
