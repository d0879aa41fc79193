/*
 * Loads the converter for a posted document and reports 'loaded', then answers with the finished
 * HTML, or with the error as text if either step throws.
 */
import {
  convertDocument,
  type DocumentHtml,
  type DocumentSource,
  loadConverter,
} from './convert-document'

export type ConverterAnswer = 'loaded' | DocumentHtml | { error: string }

const answer = (message: ConverterAnswer): void => postMessage(message)

addEventListener('message', async ({ data }: MessageEvent<DocumentSource>) => {
  try {
    await loadConverter(data.format)
    // The page starts its time limit on this message, so loading does not count.
    answer('loaded')
    answer(await convertDocument(data))
  } catch (error) {
    answer({ error: String(error) })
  }
})
