const GRADIENTS = [
  '#6A0DAD, #8A2BE2',
  '#4A90D9, #357ABD',
  '#45B7D1, #2E9AB5',
  '#F39C12, #E74C3C',
  '#27AE60, #1E8449',
]

/** Returns the CSS background of a chat without a picture. It is the same on every device. */
export function chatGradientOf(chatId: string): string {
  let hash = 0
  for (let at = 0; at < chatId.length; at++) hash = (hash << 5) - hash + chatId.charCodeAt(at)
  return `linear-gradient(135deg, ${GRADIENTS[Math.abs(hash) % GRADIENTS.length]})`
}
