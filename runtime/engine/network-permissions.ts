/**
 * Without these permissions, the engine loads nothing from a company's network or this computer into a page. Each
 * version knows only some of them and refuses the others.
 */
export const networkPermissions = ['local-network', 'loopback-network', 'local-network-access']
