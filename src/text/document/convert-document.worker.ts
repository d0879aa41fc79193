import { convertDocument, type DocumentSource } from './convert-document'

addEventListener('message', ({ data }: MessageEvent<DocumentSource>) => {
  convertDocument(data).then(
    (converted) => postMessage(converted),
    (error: unknown) => postMessage({ error: String(error) }),
  )
})
