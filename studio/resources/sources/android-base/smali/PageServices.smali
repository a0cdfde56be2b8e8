# What the page needs of the phone: the microphone for spoken choices, and no grey picture before a film begins.
.class public Lcom/vantoro/base/PageServices;
.super Landroid/webkit/WebChromeClient;

.field private final activity:Landroid/app/Activity;
.field private waiting:Landroid/webkit/PermissionRequest;

.method public constructor <init>(Landroid/app/Activity;)V
    .locals 0
    invoke-direct {p0}, Landroid/webkit/WebChromeClient;-><init>()V
    iput-object p1, p0, Lcom/vantoro/base/PageServices;->activity:Landroid/app/Activity;
    return-void
.end method

.method public getDefaultVideoPoster()Landroid/graphics/Bitmap;
    .locals 2
    const/4 v0, 0x1
    sget-object v1, Landroid/graphics/Bitmap$Config;->ARGB_8888:Landroid/graphics/Bitmap$Config;
    invoke-static {v0, v0, v1}, Landroid/graphics/Bitmap;->createBitmap(IILandroid/graphics/Bitmap$Config;)Landroid/graphics/Bitmap;
    move-result-object v0
    return-object v0
.end method

# The system asks the player only once; after that it answers by itself.
.method public onPermissionRequest(Landroid/webkit/PermissionRequest;)V
    .locals 3
    invoke-virtual {p1}, Landroid/webkit/PermissionRequest;->getOrigin()Landroid/net/Uri;
    move-result-object v0
    invoke-static {v0}, Lcom/vantoro/base/WorkFiles;->isOwn(Landroid/net/Uri;)Z
    move-result v0
    if-nez v0, :ask
    invoke-virtual {p1}, Landroid/webkit/PermissionRequest;->deny()V
    return-void

    :ask
    iput-object p1, p0, Lcom/vantoro/base/PageServices;->waiting:Landroid/webkit/PermissionRequest;
    const-string v0, "android.permission.RECORD_AUDIO"
    filled-new-array {v0}, [Ljava/lang/String;
    move-result-object v0
    iget-object v1, p0, Lcom/vantoro/base/PageServices;->activity:Landroid/app/Activity;
    const/4 v2, 0x1
    invoke-virtual {v1, v0, v2}, Landroid/app/Activity;->requestPermissions([Ljava/lang/String;I)V
    return-void
.end method

.method public answerPage()V
    .locals 3
    iget-object v0, p0, Lcom/vantoro/base/PageServices;->waiting:Landroid/webkit/PermissionRequest;
    if-eqz v0, :done
    const/4 v1, 0x0
    iput-object v1, p0, Lcom/vantoro/base/PageServices;->waiting:Landroid/webkit/PermissionRequest;
    iget-object v1, p0, Lcom/vantoro/base/PageServices;->activity:Landroid/app/Activity;
    const-string v2, "android.permission.RECORD_AUDIO"
    invoke-virtual {v1, v2}, Landroid/app/Activity;->checkSelfPermission(Ljava/lang/String;)I
    move-result v1
    if-eqz v1, :granted
    invoke-virtual {v0}, Landroid/webkit/PermissionRequest;->deny()V
    return-void

    :granted
    const-string v1, "android.webkit.resource.AUDIO_CAPTURE"
    filled-new-array {v1}, [Ljava/lang/String;
    move-result-object v1
    invoke-virtual {v0, v1}, Landroid/webkit/PermissionRequest;->grant([Ljava/lang/String;)V
    :done
    return-void
.end method
