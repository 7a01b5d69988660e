/** The program that `ORVELLE_CHROMIUM` names, or else the path of an installed Chromium. */
export function findChromium(env?: NodeJS.ProcessEnv): string | undefined
