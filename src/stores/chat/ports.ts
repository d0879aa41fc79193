/** What the chat store asks of the screens' frame. */
export interface ChatStorePorts {
  /** The opening of a chat has come this far. */
  noteOpeningStep(chatId: string, step: 'store' | 'done'): void
  /** Hears of a chat that was entered again from outside: its timeline may be out of date. */
  onChatRecheck(listener: (chatId: string) => void): () => void
}

const unfilled: ChatStorePorts = { noteOpeningStep() {}, onChatRecheck: () => () => {} }

let ports = unfilled

export const chatStorePorts = (): ChatStorePorts => ports

/** Those left out keep their harmless answers. */
export function setChatStorePorts(filled: Partial<ChatStorePorts>): void {
  ports = { ...unfilled, ...filled }
}
