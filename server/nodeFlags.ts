/**
 * How Node.js is started for the server, by whoever starts it; `npm start` says the same. While a long
 * conversation is read, the memory for new objects would otherwise grow to more than 100 MB, and stay.
 */
export const NODE_FLAGS = ['--max-semi-space-size=16']
