/** With these headers an answer comes as it is: a bare part has nothing to pack either. */
export const unpacked = { 'accept-encoding': 'identity' }
