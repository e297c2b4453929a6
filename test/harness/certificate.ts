/**
 * Key and certificate of the names ending in `.localhost`. Nobody vouches for them: the browser of the test has to start with
 * the switch `ignore-certificate-errors`.
 */
export const CERTIFICATE = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg2DxwRLU9PLw/EL8n
Oq6HLHKUPWtGklW4+B53gSMQUMKhRANCAAQI96hRz5KPKywhxk+/ixoRg9eSY1BO
vsB/kl+sDINsvLntGBJkDxrW8D/hEHbttpqpdvaA9FALAVFhGxyJ2SC1
-----END PRIVATE KEY-----
-----BEGIN CERTIFICATE-----
MIIBozCCAUigAwIBAgIUInTiBllfn1Kctbx2HIWZ3BPsmKEwCgYIKoZIzj0EAwIw
FDESMBAGA1UEAwwJbG9jYWxob3N0MCAXDTI3MDEwMTEyNTAxNFoYDzIxMjYxMjA4
MTI1MDE0WjAUMRIwEAYDVQQDDAlsb2NhbGhvc3QwWTATBgcqhkjOPQIBBggqhkjO
PQMBBwNCAAQI96hRz5KPKywhxk+/ixoRg9eSY1BOvsB/kl+sDINsvLntGBJkDxrW
8D/hEHbttpqpdvaA9FALAVFhGxyJ2SC1o3YwdDAdBgNVHQ4EFgQUIqRPb6rv25pg
3C+nm5f2gljJlTUwHwYDVR0jBBgwFoAUIqRPb6rv25pg3C+nm5f2gljJlTUwDwYD
VR0TAQH/BAUwAwEB/zAhBgNVHREEGjAYgglsb2NhbGhvc3SCCyoubG9jYWxob3N0
MAoGCCqGSM49BAMCA0kAMEYCIQD4pnhqoUZQzImjrQddNosfMk6fvnp7D2cKLnVB
b8RUswIhAOslay4N6oMBbCtmnXDk5O33YAw/EoJkBmjfxIAdXFWH
-----END CERTIFICATE-----
`;
