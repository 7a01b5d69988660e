/** For switches, in the capture phase: a double click counts as one click, or it would undo what it has done. */
export function dropSecondClick(event: MouseEvent): void {
  if (event.detail > 1) event.stopPropagation()
}
