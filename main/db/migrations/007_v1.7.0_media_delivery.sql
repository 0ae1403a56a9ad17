ALTER TABLE brand_products ADD COLUMN industry TEXT;
CREATE INDEX IF NOT EXISTS idx_bp_industry ON brand_products (industry);

CREATE TABLE IF NOT EXISTS media_delivery_platforms (
  code TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  resource_kind TEXT NOT NULL,
  industry TEXT,
  platform TEXT,
  price TEXT,
  avg_publish_time_seconds INTEGER,
  publication_time_label TEXT,
  raw_detail TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_mdp_resource_kind ON media_delivery_platforms (resource_kind);
CREATE INDEX IF NOT EXISTS idx_mdp_platform ON media_delivery_platforms (platform);
CREATE INDEX IF NOT EXISTS idx_mdp_industry ON media_delivery_platforms (industry);

-- A paid article has no address until its outlet publishes it, so address and hash may now be missing.
CREATE TABLE geo_article_publishes_new (
  id TEXT PRIMARY KEY,
  brand_id TEXT NOT NULL REFERENCES brands (id) ON DELETE CASCADE,
  doc_id TEXT,
  doc_path TEXT,
  title TEXT,
  source TEXT NOT NULL DEFAULT 'direct',
  publisher TEXT,
  media_name TEXT,
  resource_kind TEXT,
  order_id TEXT,
  order_no TEXT,
  item_no TEXT,
  failure_message TEXT,
  expected_publish_at TEXT,
  publish_url TEXT,
  url_hash TEXT,
  preview_url TEXT,
  platform_article_id TEXT,
  content_channel_id TEXT REFERENCES geo_content_channels (id) ON DELETE SET NULL,
  publish_date TEXT,
  type TEXT NOT NULL DEFAULT 'published',
  status TEXT NOT NULL DEFAULT 'recorded',
  check_count INTEGER NOT NULL DEFAULT 0,
  last_checked_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

INSERT INTO geo_article_publishes_new (
  id, brand_id, doc_id, doc_path, title, source, publisher, publish_url, url_hash, preview_url,
  platform_article_id, content_channel_id, publish_date, type, status, check_count, last_checked_at,
  created_at, updated_at
)
SELECT
  id, brand_id, doc_id, doc_path, title, iif(doc_id IS NULL, 'manual', 'direct'), publisher, publish_url, url_hash,
  preview_url, platform_article_id, content_channel_id, publish_date, type, status, check_count, last_checked_at,
  created_at, updated_at
FROM geo_article_publishes
ORDER BY rowid;

DROP TABLE geo_article_publishes;
ALTER TABLE geo_article_publishes_new RENAME TO geo_article_publishes;

CREATE INDEX IF NOT EXISTS idx_ap_brand_id ON geo_article_publishes (brand_id);
CREATE INDEX IF NOT EXISTS idx_ap_url_hash ON geo_article_publishes (url_hash);
CREATE INDEX IF NOT EXISTS idx_ap_content_channel ON geo_article_publishes (content_channel_id);
CREATE INDEX IF NOT EXISTS idx_ap_brand_channel ON geo_article_publishes (brand_id, content_channel_id);
CREATE INDEX IF NOT EXISTS idx_ap_doc_id ON geo_article_publishes (doc_id);
CREATE INDEX IF NOT EXISTS idx_ap_publisher ON geo_article_publishes (publisher);
CREATE INDEX IF NOT EXISTS idx_ap_brand_publisher ON geo_article_publishes (brand_id, publisher);
CREATE INDEX IF NOT EXISTS idx_ap_status ON geo_article_publishes (status);
CREATE INDEX IF NOT EXISTS idx_ap_brand_status ON geo_article_publishes (brand_id, status);
CREATE INDEX IF NOT EXISTS idx_ap_platform_article_id ON geo_article_publishes (platform_article_id);
CREATE INDEX IF NOT EXISTS idx_ap_source ON geo_article_publishes (source);
CREATE INDEX IF NOT EXISTS idx_ap_order_id ON geo_article_publishes (order_id);
CREATE INDEX IF NOT EXISTS idx_ap_item_no ON geo_article_publishes (item_no);
CREATE INDEX IF NOT EXISTS idx_ap_brand_source_status ON geo_article_publishes (brand_id, source, status);
CREATE INDEX IF NOT EXISTS idx_ap_pending_poll
  ON geo_article_publishes (source, status, expected_publish_at, last_checked_at);
