-- Start-up rebuilds the indices from the stored answers.
DELETE FROM geo_brand_indices;
