/** The files that the agent's own tools for documents and tables can read. */
export const DOCUMENT_EXTENSIONS = Object.freeze(['.pdf'])
export const SPREADSHEET_EXTENSIONS = Object.freeze(['.xlsx', '.xls', '.xlsm', '.csv', '.tsv'])
