/** Runs the steps of a start in their order. One that fails is logged and stops no other. */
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
