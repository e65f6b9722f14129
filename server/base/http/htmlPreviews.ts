/**
 * What a shown HTML document may do: run its scripts, but never as a page of ours. It has no origin, and so no way to
 * the session, the storage and the rest of the application. Its buttons calculate, print and save tables all the same;
 * its forms are only heard by its scripts, since the policies of the previews let them lead nowhere.
 */
export const HTML_PREVIEW_SANDBOX = 'allow-scripts allow-forms allow-modals allow-downloads'

/** Below it a delivered page loads what belongs to it. */
export const BUNDLE_PREVIEW_ROUTE = '/api/artifact-html-preview/b'
