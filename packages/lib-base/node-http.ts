/** Node's http module without an import, which would also load all of Node's fetch and double the start of a small process. */
export const { createServer, get } = process.getBuiltinModule('node:http')
