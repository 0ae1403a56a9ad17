/** One page of results. Page numbers start at 1, and the total counts all matches. */
export interface Page<Item> {
  items: Item[]
  total: number
}
