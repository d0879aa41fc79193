/** Draws a text as an image address. A link is long: only whole modules, drawn large, are readable. */
export async function generateQRCode(text: string): Promise<string> {
  const { default: encodeQR } = await import('qr')
  const drawing = encodeQR(text, 'svg', { ecc: 'low', border: 2 })
  const style = 'fill="#8A2BE2" style="background:#fff" shape-rendering="crispEdges"'
  return `data:image/svg+xml,${encodeURIComponent(drawing.replace('<svg ', `<svg ${style} `))}`
}
