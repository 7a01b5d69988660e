/** Calls the function; what it throws is printed with the label, and the answer is then nothing. */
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
