-- The dashboards look up how each answer speaks of a brand, which this index answers without reading the table.
CREATE INDEX IF NOT EXISTS idx_srp_result_product_sentiment
  ON search_result_prods (search_result_id, product_id, sentiment);
DROP INDEX IF EXISTS idx_srp_search_result;
