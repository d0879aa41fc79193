/**
 * Renders a string as a QR code and returns a data URL. Invite links make dense codes, so it uses a
 * crisp SVG that stays scannable when enlarged.
 */
export async function generateQRCode(text: string): Promise<string> {
  const { default: encodeQR } = await import('qr')
  const drawing = encodeQR(text, 'svg', { ecc: 'low', border: 2 })
  const style = 'fill="#8A2BE2" style="background:#fff" shape-rendering="crispEdges"'
  return `data:image/svg+xml,${encodeURIComponent(drawing.replace('<svg ', `<svg ${style} `))}`
}
