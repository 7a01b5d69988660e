export function installPackages(root: string): void
/** Installs the system's programs and fonts that the command needs, or throws with the line that does it. */
export function installPrograms(command: string): void
