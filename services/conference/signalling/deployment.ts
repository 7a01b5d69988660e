/** Which part of a larger deployment this would be; members compare it now and then. */
export const deployment = { shard: 'local', region: 'local' } as const
