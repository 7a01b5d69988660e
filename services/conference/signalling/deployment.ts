/** The shard and region that this server reports. Clients check regularly that they haven't changed. */
export const deployment = { shard: 'local', region: 'local' } as const

/** The domains of members' addresses. Clients don't show members of the hidden domain, and we have none. */
export const domains = { members: 'member.local', hidden: 'recorder.local' } as const
