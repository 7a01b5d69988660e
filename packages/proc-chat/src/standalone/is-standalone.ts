/** Whether the page runs as a developer's harness. The application's own windows always have a "window.id". */
export function isStandalone({ hostname, searchParams }: URL): boolean {
  const isOpenedLocally = ['localhost', '127.0.0.1'].includes(hostname) && !searchParams.has('window.id')
  return isOpenedLocally || searchParams.get('standalone') === 'true'
}
