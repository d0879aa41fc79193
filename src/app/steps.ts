/** Runs start-up steps in order. A step that fails is logged, and the later ones still run. */
export async function runSteps(
  tag: string,
  steps: Readonly<Record<string, () => unknown>>,
): Promise<void> {
  for (const [name, step] of Object.entries(steps)) {
    try {
      await step()
    } catch (error) {
      console.error(`${tag} ${name}:`, error)
    }
  }
}
