/** Calls the function. If it throws, logs the error with the label and returns undefined. */
export function runGuarded<Args extends unknown[], Result>(
  label: string,
  run: (...args: Args) => Result,
  ...args: Args
): Result | undefined {
  try {
    return run(...args)
  } catch (error) {
    console.error(label, error)
    return undefined
  }
}
