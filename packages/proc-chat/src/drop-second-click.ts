/** For switches: a double click counts as one click, or it would undo what it has done. It listens to the capture phase. */
export function dropSecondClick(event: MouseEvent): void {
  if (event.detail > 1) event.stopPropagation()
}
