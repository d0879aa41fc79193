// The part of the browser's extension interface that the stand-in uses.

interface ExtensionSender {
  /** The origin of the page that sent the message. */
  origin?: string
}

declare const chrome: {
  runtime: {
    openOptionsPage(): Promise<void>
    sendMessage(message: unknown): Promise<unknown>
    onMessage: {
      /** A listener that returns true answers later. */
      addListener(
        listener: (
          message: unknown,
          sender: ExtensionSender,
          respond: (answer: unknown) => void,
        ) => boolean,
      ): void
    }
  }
  action: { onClicked: { addListener(listener: () => void): void } }
  storage: {
    local: {
      get(key: string): Promise<Record<string, unknown>>
      set(values: object): Promise<void>
    }
  }
}
