/** Which part of a larger deployment this would be; members compare it now and then. */
export const deployment = { shard: 'local', region: 'local' } as const

/** In whose name members have their addresses. Those of the hidden domain, of which there are none, aren't shown. */
export const domains = { members: 'member.local', hidden: 'recorder.local' } as const
