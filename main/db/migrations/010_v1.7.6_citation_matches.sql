-- These columns are used to match a cited reference to one of the brand's own articles.
ALTER TABLE geo_article_publishes ADD COLUMN canonical_url_hash TEXT;
ALTER TABLE geo_article_publishes ADD COLUMN content_id TEXT;
ALTER TABLE geo_article_publishes ADD COLUMN normalized_title TEXT;
ALTER TABLE geo_article_publishes ADD COLUMN root_domain TEXT;
CREATE INDEX IF NOT EXISTS idx_ap_canonical_hash ON geo_article_publishes (canonical_url_hash);
CREATE INDEX IF NOT EXISTS idx_ap_domain_content ON geo_article_publishes (root_domain, content_id);

ALTER TABLE search_result_refs ADD COLUMN canonical_url_hash TEXT;
ALTER TABLE search_result_refs ADD COLUMN content_id TEXT;
ALTER TABLE search_result_refs ADD COLUMN normalized_title TEXT;
ALTER TABLE search_result_refs ADD COLUMN root_domain TEXT;
CREATE INDEX IF NOT EXISTS idx_srr_canonical_hash ON search_result_refs (canonical_url_hash);
CREATE INDEX IF NOT EXISTS idx_srr_domain_content ON search_result_refs (root_domain, content_id);

CREATE TABLE IF NOT EXISTS geo_article_publish_matches (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  article_publish_id TEXT NOT NULL REFERENCES geo_article_publishes (id) ON DELETE CASCADE,
  search_result_ref_id TEXT NOT NULL REFERENCES search_result_refs (id) ON DELETE CASCADE,
  match_type TEXT NOT NULL,
  confidence REAL NOT NULL,
  matched_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_apm_brand_pub ON geo_article_publish_matches (brand_id, article_publish_id);
CREATE INDEX IF NOT EXISTS idx_apm_brand_ref ON geo_article_publish_matches (brand_id, search_result_ref_id);
CREATE UNIQUE INDEX IF NOT EXISTS idx_apm_unique_pair
  ON geo_article_publish_matches (article_publish_id, search_result_ref_id);
